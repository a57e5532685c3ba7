import Link from "next/link";
import type { ReactNode } from "react";
import { Icon, type IconName } from "./icons.tsx";

/** Whether the path is that page or one under it. */
export const isWithin = (path: string, href: string) => path === href || path.startsWith(`${href}/`);

type PageLinkProps = {
  /** Of the page that is open. */
  path: string;
  href: string;
  icon: IconName;
  title?: string;
  count?: number;
  children: ReactNode;
};

/** A row of the sidebar that leads to a page. */
export function PageLink({ path, href, icon, title, count = 0, children }: PageLinkProps) {
  return (
    <Link
      href={href}
      prefetch={false}
      className="side-row"
      title={title}
      aria-current={isWithin(path, href) ? "page" : undefined}
    >
      <Icon name={icon} />
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {count > 0 && <span className="num">{count}</span>}
    </Link>
  );
}
