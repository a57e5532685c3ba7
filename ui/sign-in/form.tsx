"use client";

import { unstable_isUnrecognizedActionError as isOfOlderPage } from "next/navigation";
import { type ComponentProps, type ReactNode, useState } from "react";
import type { ActionResult } from "../../server/domain/types.ts";
import { loadAgain, NO_ANSWER } from "../actions.ts";
import { useTranslation } from "../shell/language.tsx";
import { signOut } from "../shell/sign-out.ts";
import { Button, cx, PlainButton } from "../shell/ui.tsx";
import { PANEL, PANEL_TITLE } from "./panel.tsx";

/** The one message that a form shows at a time. */
export type FormNote = { text: string; error: boolean };

/** The framework lets a call that moves the page on fail like this. */
const movesOn = (failure: unknown) =>
  failure instanceof Error && String((failure as { digest?: unknown }).digest).startsWith("NEXT_REDIRECT");

type Run = ReturnType<typeof useFormAction>["run"];

/** Calls what a form does and notes how it went. */
export function useFormAction(first: FormNote | null = null) {
  const [note, setNote] = useState(first);
  const [pending, setPending] = useState(false);

  async function run<Answer extends ActionResult>(
    action: () => Promise<Answer>,
    then?: (answer: Answer) => void,
  ): Promise<void> {
    setPending(true);
    try {
      const answer = await action();
      if (!answer.ok) setNote({ text: answer.error || "Something went wrong.", error: true });
      else if (answer.message) setNote({ text: answer.message, error: false });
      if (answer.redirect) return location.assign(answer.redirect);
      if (answer.ok) then?.(answer);
    } catch (failure) {
      // The next page takes over from here: what is pressed meanwhile counts for nothing.
      if (movesOn(failure)) return;
      if (isOfOlderPage(failure)) return setNote({ text: loadAgain(), error: true });
      setNote({ text: NO_ANSWER, error: true });
    }
    setPending(false);
  }

  return { note, setNote, pending, run };
}

/** Text inputs of these pages. */
export const field = "field h-9";

/** On top of a code field's own look. */
export const LARGE_CODE = "h-11 text-title tracking-[0.3em]";

type FormProps = {
  title: string;
  /** Gets the fields by their names. Browsers fill them before the page comes to life, so none is held in a state. */
  onSubmit: (typed: (name: string) => string) => void;
  note: FormNote | null;
  submit: string;
  disabled: boolean;
  /** Other ways on, under a line. */
  foot?: ReactNode;
  children: ReactNode;
};

export function Form({ title, onSubmit, note, submit, disabled, foot, children }: FormProps) {
  return (
    <form
      className={PANEL}
      // As an action it also hears who submits before the page has come to life: the browser alone would put the
      // password into the address. React holds back what changes within it until the server has answered.
      action={(data) => queueMicrotask(() => onSubmit((name) => String(data.get(name) ?? "")))}
      // What was typed stays to be mended.
      onReset={(event) => event.preventDefault()}
    >
      <h1 className={PANEL_TITLE}>{title}</h1>
      {children}
      <Note note={note} />
      <Button type="submit" variant="primary" className="h-9" disabled={disabled}>
        {submit}
      </Button>
      {foot && (
        <div className="flex flex-wrap gap-x-4 gap-y-2 border-line border-t pt-4 text-mut">{foot}</div>
      )}
    </form>
  );
}

export function Note({ note }: { note: FormNote | null }) {
  const t = useTranslation();
  if (!note) return null;
  return (
    <p
      role={note.error ? "alert" : "status"}
      className={cx(
        "wrap-anywhere rounded-control border px-3 py-2 text-control",
        note.error ? "border-danger text-fg" : "border-line2 text-fg2",
      )}
    >
      {t.generated(note.text)}
    </p>
  );
}

export function Field({ label, hint, children }: { label: string; hint?: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is among the children
    <label className="grid gap-1.5">
      <span className="text-control text-mut">{label}</span>
      {children}
      {hint && <span className="text-caption text-mut2">{hint}</span>}
    </label>
  );
}

/** A line with words in its middle, for those who see it. */
export function Divider({ children }: { children: string }) {
  return (
    <div aria-hidden className="flex items-center gap-3 text-caption text-mut2">
      <span className="h-px flex-1 bg-line2" />
      {children}
      <span className="h-px flex-1 bg-line2" />
    </div>
  );
}

/** A way on that isn't the form's own. */
export function TextButton(props: ComponentProps<"button">) {
  return (
    <PlainButton className="link text-control disabled:opacity-50 aria-disabled:opacity-50" {...props} />
  );
}

/** The way out for somebody whose sign-in isn't complete, also while the form waits for an answer. */
export function SignOut({ run }: { run: Run }) {
  const t = useTranslation();
  return <TextButton onClick={() => run(signOut)}>{t("Sign out")}</TextButton>;
}
