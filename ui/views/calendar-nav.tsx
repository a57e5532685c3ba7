import Link from "next/link";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";

/* Leads from one period of the calendar to another. */

type PeriodProps = { unit: "week" | "month"; prev: string; next: string; today: string };

export function PeriodNav({ unit, prev, next, today }: PeriodProps) {
  const t = useTranslation();
  const before = t("Previous {0}", [t(unit)]);
  const after = t("Next {0}", [t(unit)]);
  return (
    <span className="flex flex-none items-center gap-0.5">
      <Link prefetch={false} className="icon-btn" href={prev} title={before} aria-label={before}>
        <Icon name="chevronLeft" />
      </Link>
      <Link prefetch={false} className="icon-btn" href={next} title={after} aria-label={after}>
        <Icon name="chevronRight" />
      </Link>
      <Link
        prefetch={false}
        className="btn ml-1 @max-xs/view:hidden max-sm:@max-[340px]/view:hidden"
        href={today}
      >
        {t("Today")}
      </Link>
    </span>
  );
}

type SwitchProps = { value: "month" | "week"; month: string; week: string };

export function ViewSwitch({ value, month, week }: SwitchProps) {
  const t = useTranslation();
  return (
    <nav className="segmented" aria-label={t("Calendar view")}>
      <Link prefetch={false} href={month} aria-current={value === "month" ? "page" : undefined}>
        {t("Month")}
      </Link>
      <Link prefetch={false} href={week} aria-current={value === "week" ? "page" : undefined}>
        {t("Week")}
      </Link>
    </nav>
  );
}
