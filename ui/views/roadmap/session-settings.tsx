import { AGENT_LABEL, AGENTS, DEFAULT_AGENT, DOER_LABEL } from "../../../server/domain/agents.ts";
import type { Project } from "../../../server/domain/types.ts";
import { actions } from "../../actions.ts";
import { useExecution } from "../../sessions/execution.tsx";
import { ProjectFolder } from "../../sessions/project-folder.tsx";
import { useAction, useOptimisticValue } from "../../shell/action.ts";
import { Choice, FieldRow } from "../../shell/fields.tsx";
import { Icon } from "../../shell/icons.tsx";
import { useEntry } from "../../shell/kept-fields.ts";
import { useTranslation } from "../../shell/language.tsx";
import { isEnter } from "../../shell/text-fields.tsx";
import { Dot } from "../../shell/ui.tsx";
import type { Places } from "../task-look.ts";
import { followersOf, possibleFirsts, possibleFollowers } from "./chaining.ts";
import { AGENT_TONE, ProjectMark } from "./parts.tsx";

type SettingsProps = {
  project: Project;
  places: Places;
  /** What the sessions open in. */
  terminal: string;
};

/** How agents work on a project's tasks, and which projects come before and after it. */
export function SessionSettings({ project, places, terminal }: SettingsProps) {
  const t = useTranslation();
  const { run } = useAction();
  const { areas, projects } = places;
  const area = areas.find(({ id }) => id === project.areaId);
  const first = projects.find(({ id }) => id === project.afterProjectId);
  const followers = followersOf(projects, project.id);
  const offer = (nothing: string, offered: Project[]) => [
    { value: "", icon: <Icon name="x" size={14} />, label: nothing },
    ...offered.map((other) => ({
      value: other.id,
      icon: <ProjectMark project={other} areas={areas} />,
      label: other.name,
    })),
  ];
  const { desktop } = useExecution();
  const doer = project.agent ?? DEFAULT_AGENT;
  return (
    <>
      <dl className="fields grid-cols-[112px_minmax(0,1fr)]">
        <FieldRow label={t("Default agent")}>
          <Choice
            width={200}
            icon={<Dot color={doer === "human" ? "var(--faint)" : AGENT_TONE[doer]} size={6} />}
            items={AGENTS.map((agent) => ({
              value: agent,
              icon: <Dot color={AGENT_TONE[agent]} size={6} />,
              label: t(AGENT_LABEL[agent]),
            }))}
            onChoose={(agent) => run(() => actions.updateProjectAction(project.id, { agent }))}
          >
            {t(DOER_LABEL[doer])}
          </Choice>
        </FieldRow>
        <FieldRow label={t("Opens in")}>
          <span className="value">{terminal}</span>
        </FieldRow>
        {desktop && (
          <FieldRow label={t("Folder")}>
            <ProjectFolder project={project} areaFolder={area?.folder} variant="row" named />
          </FieldRow>
        )}
        <FieldRow label={t("Codex cloud")}>
          <CodexEnvironment project={project} />
        </FieldRow>
        <FieldRow label={t("Starts after")}>
          <Choice
            width={240}
            icon={first && <ProjectMark project={first} areas={areas} />}
            unset={!first}
            items={offer(t("Nothing, starts any time"), possibleFirsts(projects, project.id))}
            onChoose={(id) =>
              run(() => actions.updateProjectAction(project.id, { afterProjectId: id || null }))
            }
          >
            {first?.name ?? t("Nothing, starts any time")}
          </Choice>
        </FieldRow>
        <FieldRow label={t("After this project")}>
          <Choice
            width={240}
            unset={followers.length === 0}
            items={offer(t("Nothing"), possibleFollowers(projects, project.id))}
            onChoose={(id) => run(() => actions.setNextProjectAction(project.id, id || null))}
          >
            {followers.length > 0 ? followers.map(nameWithAgent).join("; ") : t("Nothing")}
          </Choice>
        </FieldRow>
      </dl>
      <p className="mt-3 text-caption text-mut leading-4.5">
        {t(
          "Tavrenly only tracks state. You work with the agent in its own terminal, and it tells Tavrenly when it starts and when it’s finished.",
        )}
      </p>
    </>
  );

  function nameWithAgent({ name, agent }: Project): string {
    return agent && agent !== "human" ? t("{0}, in {1}", [name, t(AGENT_LABEL[agent])]) : name;
  }
}

const ENVIRONMENTS = "chatgpt.com/codex/settings/environments";

function CodexEnvironment({ project: { id, codexEnv } }: { project: Project }) {
  const t = useTranslation();
  const { run } = useAction();
  const [stored, show] = useOptimisticValue(codexEnv ?? "");
  const typed = useEntry(`project ${id} Codex cloud`, run, (text) => {
    show(text.trim());
    return actions.setCodexEnvAction(id, text);
  });
  return (
    <input
      className="value font-mono text-code"
      aria-label={t("Codex cloud environment")}
      title={t("Its label or id at {0}, for tasks that run in Codex cloud", [ENVIRONMENTS])}
      placeholder={t("Environment label or id")}
      autoComplete="off"
      spellCheck={false}
      value={typed.text ?? stored}
      onChange={({ target }) => typed.write(target.value)}
      onBlur={() => {
        if (typed.text === undefined || typed.text.trim() === stored) typed.close();
        else typed.enter(typed.text);
      }}
      onKeyDown={(event) => isEnter(event) && event.currentTarget.blur()}
    />
  );
}
