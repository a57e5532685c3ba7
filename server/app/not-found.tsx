import Link from "next/link";
import { getTranslation } from "./translation.ts";

export default async function NotFound() {
  const t = await getTranslation();
  return (
    <main className="grid min-h-dvh place-content-center justify-items-center gap-3">
      <p>{t("This page doesn't exist.")}</p>
      <Link className="btn" href="/today">
        {t("Go to {0}", [t("Today")])}
      </Link>
    </main>
  );
}
