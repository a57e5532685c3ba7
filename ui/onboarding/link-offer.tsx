"use client";

import { useState } from "react";
import { type LinkOfferItem, linkOfferKey } from "../../server/domain/found-work.ts";
import { listOf, type Translator } from "../../server/domain/translate.ts";
import type { Area } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import { ImportProjects } from "./import-projects.tsx";
import { OfferCard } from "./offer-card.tsx";

const LISTED = 4;

type OfferProps = { items: LinkOfferItem[]; areas: readonly Area[] };

/** Projects and areas of the account whose folders were found on this computer too. */
export function LinkOffer({ items, areas }: OfferProps) {
  const t = useTranslation();
  const { run } = useAction();
  const [stage, setStage] = useState<"open" | "review" | "over">("open");
  if (stage === "review") return <ImportProjects areas={areas} onClose={() => setStage("over")} />;
  if (stage === "over") return null;

  const decide = (action: () => Promise<unknown>) => {
    setStage("over");
    run(action);
  };
  const more = items.length - LISTED;
  return (
    <OfferCard title={t("Found on this computer")} width={380}>
      <p className="text-pretty text-mut">{summaryOf(items, t)}</p>
      <ul className="grid grid-cols-1 gap-1">
        {items.slice(0, LISTED).map(({ kind, id, name, folder }) => (
          <li key={`${kind} ${id}`} className="flex min-w-0 items-center gap-2">
            <Icon name={kind === "area" ? "folder" : "layers"} size={14} className="text-mut" />
            <span className="max-w-1/2 flex-none truncate">{name}</span>
            <span className="min-w-0 truncate font-mono text-code text-mut" title={folder}>
              {folder}
            </span>
          </li>
        ))}
        {more > 0 && <li className="text-mut">{t("and {0} more", [more])}</li>}
      </ul>
      <div className="flex flex-wrap justify-end gap-2">
        <Button
          variant="ghost"
          onClick={() => decide(() => actions.dismissLinkOfferAction(items.map(linkOfferKey)))}
        >
          {t("Not now")}
        </Button>
        <Button onClick={() => setStage("review")}>{t("Review")}</Button>
        <Button
          variant="primary"
          onClick={() =>
            decide(() => actions.linkFoundAction(items.map(({ kind, id, folder }) => ({ kind, id, folder }))))
          }
        >
          {t("Link")}
        </Button>
      </div>
    </OfferCard>
  );
}

function summaryOf(items: readonly LinkOfferItem[], t: Translator): string {
  const projects = items.filter(({ kind }) => kind === "project").length;
  const areas = items.length - projects;
  const counts = [
    ...(projects > 0 ? [t.count(projects, "project")] : []),
    ...(areas > 0 ? [t.count(areas, "area workspace")] : []),
  ];
  const what = listOf(counts, t);
  return items.length === 1
    ? t("{0} from your other computers is here too. Linked, its tasks run here as well.", [what])
    : t("{0} from your other computers are here too. Linked, their tasks run here as well.", [what]);
}
