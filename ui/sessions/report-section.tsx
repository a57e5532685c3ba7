import type { ReactNode } from "react";

/** A titled part of what is told about a session. */
export function ReportSection({
  title,
  aside,
  children,
}: {
  title: string;
  aside?: string | false;
  children: ReactNode;
}) {
  return (
    <section>
      <h3 className="section-head">
        {title}
        {aside && <span className="aside">{aside}</span>}
      </h3>
      {children}
    </section>
  );
}
