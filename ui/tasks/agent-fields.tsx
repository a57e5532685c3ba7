import Link from "next/link";
import { AGENT_LABEL, agentOf, TRUST_FIRST } from "../../server/domain/agents.ts";
import { offText } from "../../server/domain/computers.ts";
import { isLiveSession } from "../../server/domain/sessions.ts";
import type { Agent, Area, Project, Session, Surface, Task } from "../../server/domain/types.ts";
import { agentUseLine, hasUse } from "../../server/domain/usage.ts";
import { actions } from "../actions.ts";
import { ComputerPicker } from "../sessions/computer-picker.tsx";
import { DoerIcon } from "../sessions/doer.tsx";
import {
  useComputerChoice,
  useComputerOff,
  useExecution,
  useExecutionIssues,
  useSurfaces,
} from "../sessions/execution.tsx";
import { FolderField } from "../sessions/folder-field.tsx";
import { taskWorkspace } from "../sessions/folders.ts";
import { Issues } from "../sessions/issues.tsx";
import { ModelChips, useModelProblem } from "../sessions/model-chips.tsx";
import { NeedsPicker } from "../sessions/needs-picker.tsx";
import { RequestStatus } from "../sessions/request-chip.tsx";
import { useAction } from "../shell/action.ts";
import { Choice, FieldRow } from "../shell/fields.tsx";
import { Icon, SurfaceIcon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { cx } from "../shell/ui.tsx";
import type { PartProps } from "./part-props.ts";
import { surfacePhrase } from "./session-words.ts";
import { StartSessionButton } from "./start-session.tsx";
import { doerChoice } from "./task-choices.tsx";
import { textsOf } from "./task-fields.ts";

type AgentProps = PartProps & {
  project: Project | undefined;
  save: (changes: Partial<Task>, began?: Pick<Task, "needs">) => void;
};

/** Which agent works on the task, where and with what: the last lines of its fields. */
export function AgentFields(props: AgentProps) {
  const t = useTranslation();
  const { task, project, work, action, sessionAction, save } = props;
  const { session, agentUse, asksTrust } = work;
  const agent = agentOf(task, project?.agent);
  if (!agent && !session && !hasUse(agentUse)) return null;
  return (
    <>
      <div className="fields-head">
        {agent ? (
          <>
            <dt>{t("Agent")}</dt>
            <dd>
              <Choice
                icon={<DoerIcon doer={agent} />}
                aside={<Icon name="chevronDown" size={12} />}
                aria-label={t("Change agent for new sessions")}
                title={t("Same choice as Done by. Applies to new sessions.")}
                {...doerChoice({ task, project, pending: action.pending, save }, t)}
              >
                {AGENT_LABEL[agent]}
              </Choice>
            </dd>
          </>
        ) : (
          <dt className="col-span-2">{t("Session history")}</dt>
        )}
      </div>
      {agent && <AgentSettings {...props} agent={agent} />}
      {(agent || session) && (
        <FieldRow label={session && !isLiveSession(session) ? t("Last session") : t("Session")}>
          {session ? (
            <SessionLink session={session} />
          ) : (
            agent && (
              // As long as nobody has looked, there may be a session.
              <div className={cx(work.task === undefined && "invisible")}>
                <StartSessionButton {...{ task, project, agent }} again={false} action={sessionAction} />
                <RequestStatus match={({ taskId }) => taskId === task.id} className="mt-2" />
              </div>
            )
          )}
        </FieldRow>
      )}
      {agent && !session && asksTrust && (
        <dd className="col-start-2 my-1 text-control text-mut">{t(TRUST_FIRST)}</dd>
      )}
      {hasUse(agentUse) && (
        <FieldRow label={t("Usage")}>
          <span className="value" title={t("As the agents reported it")}>
            <span className="truncate">{agentUseLine(agentUse, t.language)}</span>
          </span>
        </FieldRow>
      )}
    </>
  );
}

/** Where the agent runs, and with what. */
function AgentSettings({ task, ctx, project, agent, sessionAction, save }: AgentProps & { agent: Agent }) {
  const t = useTranslation();
  const { desktop } = useExecution();
  const { needs, runIn, modelSettings } = task;
  const deviceId = task.deviceId ?? project?.deviceId ?? null;
  const issues = useExecutionIssues(deviceId, agent, runIn, needs);
  const modelProblem = useModelProblem(agent, deviceId, needs, runIn, modelSettings);
  const surfaces = useSurfaces();
  const inTerminal = !runIn || runIn === "terminal";
  return (
    <>
      {useComputerChoice(task.deviceId) && (
        <FieldRow label={t("Computer")}>
          <ComputerPicker
            value={task.deviceId}
            inherited={project?.deviceId ?? null}
            agent={agent}
            needs={needs}
            trigger="value"
            // Another computer may offer other models.
            onChange={(chosen) => save({ deviceId: chosen, modelSettings: null })}
          />
        </FieldRow>
      )}
      <FieldRow label={t("Run in")}>
        <Choice
          unset={!runIn}
          icon={runIn && <SurfaceIcon surface={runIn} />}
          items={[
            { value: "", label: t("Automatic") },
            ...surfaces(agent, deviceId, needs).map((surface) => ({
              value: surface,
              icon: <SurfaceIcon surface={surface} />,
              label: surfacePhrase(agent, surface, t),
            })),
          ]}
          onChoose={(chosen) => {
            const surface = (chosen || null) as Surface | null;
            // Models are chosen for terminals.
            const keepsModel = !surface || surface === "terminal";
            save({ runIn: surface, ...(!keepsModel && { modelSettings: null }) });
          }}
        >
          {runIn ? surfacePhrase(agent, runIn, t) : t("Automatic")}
        </Choice>
      </FieldRow>
      {inTerminal && (
        <FieldRow label={t("Model")}>
          <div className="-ml-2 flex flex-wrap">
            <ModelChips
              agent={agent}
              deviceId={deviceId}
              needs={needs}
              surface={runIn}
              value={modelSettings}
              empty={t("Default")}
              disabled={sessionAction.busy}
              trigger="value ml-0 w-auto"
              onChange={(chosen, computer) =>
                save({
                  modelSettings: chosen,
                  ...(chosen && { runIn: "terminal" }),
                  // The computer whose list offered the model.
                  ...(computer !== undefined && { deviceId: computer || null }),
                })
              }
            />
          </div>
        </FieldRow>
      )}
      {desktop && (
        <FieldRow label={t("Folder")}>
          <TaskFolder {...{ task, project }} area={ctx.areas.find(({ id }) => id === task.areaId)} />
        </FieldRow>
      )}
      <FieldRow label={t("Needs")}>
        <NeedsPicker
          deferred
          values={needs}
          agent={agent}
          empty={t("None")}
          trigger="value"
          onChange={(chosen) => save({ needs: chosen }, { needs })}
        />
      </FieldRow>
      <dd className="col-start-2">
        <Issues items={[...issues, modelProblem]} className="pt-1 pb-2" />
      </dd>
    </>
  );
}

type FolderProps = Pick<AgentProps, "task" | "project"> & { area: Area | undefined };

/** Where the agent works on this computer. */
function TaskFolder({ task, project, area }: FolderProps) {
  const t = useTranslation();
  const { run } = useAction();
  const { folders } = useExecution();
  const from = project?.folder ? t("project's") : t("area's");
  const inherited = project?.folder ?? area?.folder ?? null;
  const found = project ? folders?.projects[project.id] : area && folders?.areas[area.id];
  const place = folders ? `, ${taskWorkspace(folders.workspaces, task.key)}` : "";
  return (
    <FolderField
      variant="row"
      name={`${textsOf(task)} folder`}
      label={t("Folder for {0}", [task.key])}
      value={task.folder}
      inherited={inherited ? { folder: inherited, from } : null}
      empty={t("Tavrenly's folder for this task")}
      emptyTitle={t("No folder of its own: Tavrenly makes an empty one for it{0}", [place])}
      clear={inherited ? t("Use the {0} folder again", [from]) : t("Remove its folder")}
      found={(project ?? area)?.folder ? [] : found}
      foundFor={(project ?? area)?.name}
      onUse={(folder) =>
        run(() =>
          project
            ? actions.linkFoundFolderAction(project.id, folder)
            : actions.setAreaFolderAction(area!.id, folder),
        )
      }
      onChange={(folder) =>
        actions.updateTaskAction(task.id, { folder: folder === inherited ? null : folder })
      }
    />
  );
}

function SessionLink({ session }: { session: Session }) {
  const t = useTranslation();
  const { id, agent, status, surface } = session;
  const off = useComputerOff(session);
  return (
    <Link className="value" href={`/sessions?s=${id}`} prefetch={false}>
      <span className="icon">
        <DoerIcon doer={agent} />
      </span>
      <span className="truncate">{AGENT_LABEL[agent]}</span>
      <span className="aside">
        {off ? offText(off, t) : `${t(status)} ${surfacePhrase(agent, surface, t)}`}
      </span>
    </Link>
  );
}
