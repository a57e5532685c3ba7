import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { IconButton } from "../shell/ui.tsx";

type PagerProps = {
  count: number;
  /** Of the shown report; the newest is 0. */
  index: number;
  onChange: (index: number) => void;
};

/** Leads through the reports on a task or session. The oldest is number 1. */
export function ReportPager({ count, index, onChange }: PagerProps) {
  const t = useTranslation();
  if (count < 2) return null;
  return (
    <span className="pager">
      <IconButton label={t("Older report")} disabled={index >= count - 1} onClick={() => onChange(index + 1)}>
        <Icon name="chevronLeft" size={14} />
      </IconButton>
      {t("Report {0} of {1}", [count - index, count])}
      <IconButton label={t("Newer report")} disabled={index <= 0} onClick={() => onChange(index - 1)}>
        <Icon name="chevronRight" size={14} />
      </IconButton>
    </span>
  );
}
