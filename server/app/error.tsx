"use client";

import { useTranslation } from "../../ui/shell/language.tsx";
import { Button } from "../../ui/shell/ui.tsx";

/** Stands in for a page that failed. */
export default function FailedPage({ retry }: { retry: () => void }) {
  const t = useTranslation();
  return (
    <div role="alert" className="grid h-full w-full place-content-center justify-items-center gap-3">
      <p>{t("Something went wrong")}</p>
      <Button onClick={retry}>{t("Try again")}</Button>
    </div>
  );
}
