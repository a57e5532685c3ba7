import { useId, useState } from "react";
import type { ServersView } from "../../server/app/data/project-settings.ts";
import { AGENT_LABEL, AGENTS } from "../../server/domain/agents.ts";
import type { Translator } from "../../server/domain/translate.ts";
import { actions } from "../actions.ts";
import { useAction, useOptimisticValue } from "../shell/action.ts";
import { useTranslation } from "../shell/language.tsx";
import { Picker } from "../shell/picker.tsx";
import { Button, Segmented } from "../shell/ui.tsx";

type ChooserProps = { projectId: string; name: string; view: ServersView };

/** Which MCP servers a project's sessions get, beside what its folder brings along. */
export function ProjectServersChooser({ projectId, name, view }: ChooserProps) {
  const t = useTranslation();
  const { run } = useAction();
  const editor = useId();
  const [isOpen, setOpen] = useState(false);
  // A quick second press builds on the servers as they were last sent.
  const [servers, show] = useOptimisticValue(view.servers);
  const choose = (next: string[] | null) =>
    run(() => {
      show(next);
      return actions.setProjectServersAction(projectId, next);
    }, "Saved");

  let current = t("all they have here");
  if (servers) {
    current = servers.length > 0 ? t("only {0}", [servers.join(", ")]) : t("none besides Tavrenly");
  }
  const lines = view.extras ? extrasLines(view.extras, t) : [];
  return (
    <div className="wrap-anywhere grid grid-cols-1 gap-1 text-control text-mut">
      {lines.length > 0 && (
        <ul title={t("Read from the folder's own files and Claude Code's settings for it, on this computer")}>
          {lines.map((line) => (
            <li key={line}>{line}</li>
          ))}
        </ul>
      )}
      <p>
        {t("MCP servers for its sessions:")} <span className="text-fg2">{current}</span>{" "}
        <Button
          size="sm"
          variant="ghost"
          aria-expanded={isOpen}
          aria-controls={isOpen ? editor : undefined}
          onClick={() => setOpen(!isOpen)}
        >
          {isOpen ? t("Done") : t("Change")}
        </Button>
      </p>
      {isOpen && (
        <div id={editor} className="grid grid-cols-1 justify-items-start gap-2 pb-1">
          <Segmented
            value={servers ? "only" : "all"}
            options={[
              { value: "all", label: t("All of them") },
              { value: "only", label: t("Only these") },
            ]}
            onChange={(value) => choose(value === "all" ? null : (servers ?? []))}
          />
          {servers && (
            <Picker
              label={t("MCP servers for {0}", [name])}
              placeholder={t("No servers besides Tavrenly")}
              multiple
              values={servers}
              options={serverOptions(view.choices, servers)}
              onChange={choose}
            />
          )}
          <p className="text-pretty">
            {servers
              ? t(
                  "Claude Code gets only these servers, none from plugins or from its Claude account. Codex has its others switched off. Tavrenly's own server always stays.",
                )
              : t(
                  "Sessions get every MCP server Claude Code and Codex have in this folder, as when you start them yourself.",
                )}
          </p>
        </div>
      )}
    </div>
  );
}

/** What the agents offer and what is chosen, with the agents that offer it. */
function serverOptions(choices: ServersView["choices"], servers: string[]) {
  return [...new Set([...Object.values(choices).flat(), ...servers])].sort().map((name) => {
    const agents = AGENTS.filter((agent) => choices[agent].includes(name));
    const detail = agents.map((agent) => AGENT_LABEL[agent]).join(", ");
    return { value: name, label: name, detail: detail || undefined };
  });
}

function extrasLines(extras: NonNullable<ServersView["extras"]>, t: Translator): string[] {
  const { servers, plugins, skills, hooks, instructions } = extras;
  const decision = (approved: boolean | null) =>
    approved === null ? t("asks first") : approved ? t("allowed") : t("refused");
  const nameOf = ({ name, approved }: { name: string; approved?: boolean | null }) =>
    approved === undefined ? name : `${name} (${decision(approved)})`;
  const named = (text: string, names: string[], and = ", ") => names.length > 0 && t(text, [names.join(and)]);
  return [
    ...Object.values(servers).flatMap((lists) =>
      lists.map(({ text, listed }) => named(text, listed.map(nameOf))),
    ),
    named("Plugins: {0}", plugins),
    skills > 0 && t("{0} in .claude/skills", [t.count(skills, "skill")]),
    named("Hooks on {0}", hooks),
    named("Reads {0}", instructions, t(" and ")),
  ].filter((line) => line !== false);
}
