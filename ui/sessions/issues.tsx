import { Icon } from "../shell/icons.tsx";
import { cx } from "../shell/ui.tsx";

type IssuesProps = { items: readonly (string | null | undefined)[]; className?: string };

/** Warnings, each once. */
export function Issues({ items, className }: IssuesProps) {
  const texts = [...new Set(items.filter(Boolean))];
  if (texts.length === 0) return null;
  return (
    <div role="status" className={cx("grid gap-1 text-caption text-mut", className)}>
      {texts.map((text) => (
        <p key={text} className="flex gap-1.5">
          <Icon name="alert" size={12} className="mt-0.5 flex-none" />
          <span className="min-w-0 wrap-break-word">{text}</span>
        </p>
      ))}
    </div>
  );
}
