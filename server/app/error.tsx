"use client";

import { useEffect } from "react";
import { useInPlaceOfPage } from "../../ui/shell/in-place-of-page.ts";
import { useTranslation } from "../../ui/shell/language.tsx";
import { canRead } from "../../ui/shell/refresh.ts";
import { signOut } from "../../ui/shell/sign-out.ts";
import { Button } from "../../ui/shell/ui.tsx";

export type Failed = { error: Error & { digest?: string }; retry: () => void };

/** Stands in for a page that failed. */
export default function FailedPage({ error, retry }: Failed) {
  const t = useTranslation();
  // The gate gives a sentence, the framework a number.
  const why = error.digest?.includes(" ") ? error.digest : null;
  useInPlaceOfPage();
  // Most failures are over in a moment, and a window that stands open overnight has its page again in the morning.
  useEffect(() => {
    const goOn = async () => (await canRead()) && retry();
    const soon = setTimeout(goOn, 500);
    const timer = setInterval(goOn, 4000);
    return () => {
      clearTimeout(soon);
      clearInterval(timer);
    };
  }, [retry]);
  return (
    <div role="alert" className="grid h-full w-full place-content-center justify-items-center gap-3">
      <p>{t("Something went wrong")}</p>
      {why && <p className="max-w-130 px-4 text-center break-words text-mut">{t.generated(why)}</p>}
      <div className="flex gap-2">
        <Button onClick={retry}>{t("Try again")}</Button>
        {why && /sign out/i.test(why) && (
          <Button onClick={() => signOut().catch(retry)}>{t("Sign out")}</Button>
        )}
      </div>
    </div>
  );
}
