"use client";

import { type MouseEvent, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useTranslation } from "../shell/language.tsx";
import { Markdown } from "../shell/markdown.tsx";
import { cx } from "../shell/ui.tsx";
import type { Editor } from "./markdown-editing.ts";

type Editing = typeof import("./markdown-editing.ts");

let editing: Editing | undefined;

async function loadEditor(): Promise<Editing> {
  editing ??= await import("./markdown-editing.ts");
  return editing;
}

/** For pages that will show an editor: the first one ever takes longer than a frame to start. */
export async function prepareEditor(): Promise<void> {
  const { startEditor } = await loadEditor();
  const wording = { label: "", linkTitle: "" };
  startEditor(document.createElement("div"), { text: "", wording, onChange() {}, onBlur() {} }).destroy();
}

type MarkdownEditorProps = {
  value: string;
  /** Called with the whole text after every change. */
  onChange: (text: string) => void;
  onBlur?: () => void;
  placeholder?: string;
  /** The accessible name. */
  label: string;
  autoFocus?: boolean;
  className?: string;
};

/** A quiet field for Markdown that hides the marks of all lines but the one being written. */
export function MarkdownEditor(props: MarkdownEditorProps) {
  const { value, placeholder, label, className } = props;
  const t = useTranslation();
  const box = useRef<HTMLDivElement>(null);
  const editor = useRef<Editor | null>(null);
  const pressed = useRef(false);
  const [ready, setReady] = useState(false);
  const linkTitle = t("Ctrl+click to open");
  const wording = useMemo(() => ({ label, placeholder, linkTitle }), [label, placeholder, linkTitle]);

  const change = useEffectEvent((text: string) => props.onChange(text));
  const blur = useEffectEvent(() => props.onBlur?.());
  const start = useEffectEvent(({ startEditor }: Editing) => {
    editor.current = startEditor(box.current!, {
      text: value,
      wording,
      onChange: (text) => change(text),
      onBlur: () => blur(),
    });
    if (props.autoFocus || pressed.current) editor.current.focusEnd();
    setReady(true);
  });

  useLayoutEffect(() => {
    let gone = false;
    if (editing) start(editing);
    else {
      loadEditor().then(
        // In one go: a frame between would show the text twice.
        (loaded) => gone || flushSync(() => start(loaded)),
        (failure) => console.error("The editor didn't load", failure),
      );
    }
    return () => {
      gone = true;
      editor.current?.destroy();
      editor.current = null;
    };
  }, []);
  useLayoutEffect(() => editor.current?.setText(value), [value]);
  useLayoutEffect(() => editor.current?.setWording(wording), [wording]);

  /** A press beside the text goes on writing at its end. */
  function onMouseDown(event: MouseEvent) {
    if ((event.target as Element).closest(".cm-content")) return;
    event.preventDefault();
    pressed.current = true;
    editor.current?.focusEnd();
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the text in it is the control
    <div ref={box} className={cx("cursor-text", className)} onMouseDown={onMouseDown}>
      {!ready &&
        (value.trim() ? (
          <Markdown text={value} breaks className="" />
        ) : (
          <p className="text-dim">{placeholder}</p>
        ))}
    </div>
  );
}
