import { z } from "zod";
import { AGENT_LABEL, AGENTS } from "../domain/agents.ts";
import { EVENT_TITLE_MAX } from "../domain/events.ts";
import { MAX_NEEDS } from "../domain/needs.ts";
import { PALETTE } from "../domain/palette.ts";
import { PREFERENCE_TOPIC_MAX } from "../domain/preferences.ts";
import type { Priority, TaskStatus } from "../domain/types.ts";

// What the tools take, as agents read it.

export const STORED_STATUS = {
  backlog: "backlog",
  todo: "todo",
  in_progress: "progress",
  in_review: "review",
  done: "done",
  canceled: "canceled",
} as const satisfies Record<string, TaskStatus>;

export type StatusName = keyof typeof STORED_STATUS;

/** Each name stands at its priority's number. */
export const PRIORITY_NAMES = ["none", "urgent", "high", "medium", "low"] as const;

export const priorityNumber = (name: (typeof PRIORITY_NAMES)[number]) =>
  PRIORITY_NAMES.indexOf(name) as Priority;

export const PALETTE_NAMES = PALETTE.map(({ name }) => name).join(", ");
export const EXAMPLE_ICONS = "briefcase, house, graduation-cap, code, heart-pulse, plane, wallet or music";

export const taskKeyField = z.string().describe("Task key, such as WRK-12");
export const projectField = z.string().describe("Project id or name");
export const areaField = z.string().describe("Area name, key or id (e.g. Work or WRK)");
export const dateField = z
  .string()
  .describe('A date: YYYY-MM-DD, or words like "today", "tomorrow", "next friday", "in 2 weeks"');
export const dateTimeField = z
  .string()
  .describe('A date with an optional time: YYYY-MM-DD, YYYY-MM-DDTHH:mm, or words like "friday 10:00"');
export const plannedField = z
  .string()
  .describe(
    'The day the user means to work on the task: YYYY-MM-DD or words like "friday". With a time ("friday 10:00", YYYY-MM-DDTHH:mm) it also becomes a block at that time in the week calendar, as long as the task\'s estimate, which the auto-planner leaves alone',
  );
export const priorityField = z.enum(PRIORITY_NAMES).describe("urgent, high, medium, low or none");
export const statusField = z
  .enum(Object.keys(STORED_STATUS) as [StatusName, ...StatusName[]])
  .describe("backlog, todo, in_progress, in_review, done or canceled");
const agentNames = AGENTS.map((agent) => `${agent} (${AGENT_LABEL[agent]})`);
export const agentField = z.enum(AGENTS).describe(agentNames.join(" or "));
export const taskAgentField = z
  .enum([...AGENTS, "human"])
  .describe(
    `Who does the task: ${agentNames.join(", ")}, or human (only the user can do it; it never gets an agent session)`,
  );
export const computerField = z
  .string()
  .max(200)
  .describe(
    "Computer name or id from list_computers; defaults to this computer, or the only online computer with task notes in Cloud.",
  );
export const doneWhenField = z
  .array(z.string())
  .max(20)
  .describe(
    'What must be true when the task is finished, one checkable outcome an item, such as "/reports has a Download CSV button" or "A screenshot of the new page". Agents answer each item when they hand the task back',
  );
export const needsField = z
  .array(z.string().max(48))
  .max(MAX_NEEDS)
  .describe(
    'What the task\'s agent needs from the computer its session runs on: MCP servers or connectors of the Claude account, by name, such as ["supabase", "Gmail"]. Tavrenly offers a computer that has them. List only what differs between computers: a project\'s own folder brings its servers everywhere',
  );
export const repeatField = z
  .enum(["day", "weekday", "week", "month"])
  .describe(
    "Makes the task come back: once it's done, a new one is made for the next date, which is every day, every weekday (Monday to Friday), every week or every month after its planned day or deadline",
  );
export const topicField = z.string().min(1).max(PREFERENCE_TOPIC_MAX);
export const estimateField = z.int().min(5).max(1440);
export const textsField = z.array(z.string());

/**
 * What every list shows or sends whole has an end, of which agents read once they reach it. Longer texts that are
 * stored stay as they are: nothing that only names them has a limit.
 */
const upTo = (most: number) =>
  z
    .string()
    .refine((text) => text.length <= most, `Use at most ${most.toLocaleString("en")} characters here.`);
/** A title, a name or a label. */
export const nameField = upTo(1000);
/** The calendar takes no longer one when an activity is edited. */
export const eventTitleField = upTo(EVENT_TITLE_MAX);
export const LONGEST_DESCRIPTION = 100_000;
export const descriptionField = upTo(LONGEST_DESCRIPTION);
/** As many labels or sub-tasks as a task gets from agents. */
export const MOST_NAMES = 200;
export const namesField = z
  .array(nameField)
  .refine((names) => names.length <= MOST_NAMES, `Use at most ${MOST_NAMES} items here.`);

/** What `create_task`, `create_tasks` and `update_task` have in common. */
export const TASK_FIELDS = {
  description: descriptionField
    .describe(
      "Details in Markdown, which the app shows formatted: why it matters, context, constraints, links. Short paragraphs or a list, `code` for paths and commands",
    )
    .optional(),
  done_when: doneWhenField.optional(),
  needs: needsField.optional(),
  status: statusField.describe("Defaults to todo").optional(),
  priority: priorityField.optional(),
  due: dateTimeField.describe("Deadline, with an optional time").optional(),
  planned: plannedField.optional(),
  estimate_minutes: estimateField
    .describe("How long it takes; the auto-planner uses it. Default 60")
    .optional(),
  labels: namesField.optional(),
  subtasks: namesField.describe("Checklist items").optional(),
  agent: taskAgentField
    .describe(
      `${AGENTS.join(" or ")} when an AI agent should do the task; human when only the user can (it then never gets an agent session). Leave it out for the project's default`,
    )
    .optional(),
  related_project: projectField
    .describe(
      "A project the task is about without being part of it, for small things like replying to an email about it. The task stays in its area (give area, not project), and the project's page lists it under Related",
    )
    .optional(),
  repeat: repeatField.optional(),
};

export type TaskFields = z.output<z.ZodObject<typeof TASK_FIELDS>>;
