/*
 * Lists the values that each note setting can take, with the English texts shown for them. The
 * texts are keys for the translator: the layout settings pass them through t while drawing, so a
 * changed wording needs its translations changed too. Array order is the order on screen.
 * NoteSettings types the values, so an unknown one doesn't compile, but one left out of a list
 * goes unnoticed.
 */
import type { NoteSettings } from "../../server/domain/types.ts";

type Choice<Value> = { value: Value; label: string; hint?: string };

/* How the notes of a screen can look and stand, in the order of the controls. */

export const SIZES: (Choice<NoteSettings["size"]> & { name: string })[] = [
  { value: "xs", label: "XS", name: "Extra small task notes", hint: "Titles only" },
  { value: "small", label: "S", name: "Small task notes" },
  { value: "medium", label: "M", name: "Medium task notes" },
  { value: "large", label: "L", name: "Large task notes" },
];

/**
 * Each drawing is path data for an svg of 14 by 14, so its coordinates have to stay within that.
 * "M1 2h3v4H1z", for example, is one card from (1, 2) to (4, 6).
 */
export const ARRANGEMENTS: (Choice<NoteSettings["arrangement"]> & { drawing: string })[] = [
  {
    value: "grid",
    label: "Grid",
    drawing: "M1 2h3v4H1zM5.5 2h3v4h-3zM10 2h3v4h-3zM1 8h3v4H1zM5.5 8h3v4h-3zM10 8h3v4h-3z",
  },
  { value: "columns", label: "Columns", drawing: "M1 2h3v10H1zM5.5 2h3v10h-3zM10 2h3v10h-3z" },
  { value: "rows", label: "Rows", drawing: "M1 2h12v2.5H1zM1 5.75h12v2.5H1zM1 9.5h12V12H1z" },
];

/**
 * Only the description of the chosen group is shown, below the buttons.
 */
export const GROUPS: (Choice<NoteSettings["group"]> & { description: string })[] = [
  { value: "none", label: "None", description: "Keep all cards together." },
  {
    value: "focus",
    label: "Focus",
    description: "Separate what needs attention, work in progress and later tasks.",
  },
  { value: "project", label: "Project", description: "Give each project its own space." },
  { value: "area", label: "Area", description: "Keep work, personal and other areas apart." },
  { value: "priority", label: "Priority", description: "Put urgent and high-priority tasks first." },
  { value: "status", label: "Status", description: "Arrange tasks by their stage of work." },
  { value: "deadline", label: "Due date", description: "Overdue, today, the next 7 days and later." },
];

export const ORDERS: Choice<NoteSettings["order"]>[] = [
  { value: "manual", label: "Manual" },
  { value: "relevance", label: "Relevance" },
  { value: "deadline", label: "Due date" },
];

export const ANIMATIONS: Choice<NoteSettings["animation"]>[] = [
  { value: "shuffle", label: "Shuffle" },
  { value: "right", label: "Right to left" },
  { value: "diagonal", label: "Corner to corner" },
  { value: "cascade", label: "Top to bottom" },
  { value: "center", label: "Center outward" },
  { value: "together", label: "Together" },
  { value: "none", label: "None" },
];
