"use client";

import { useState } from "react";
import { fmtShort } from "../../server/domain/date-words.ts";
import {
  cleanPreference,
  PREFERENCE_TEXT_MAX,
  PREFERENCE_TOPIC_MAX,
  SUGGESTED_TOPICS,
  sameTopic,
  shownTopic,
  topicHint,
  typedTopic,
} from "../../server/domain/preferences.ts";
import type { Preference } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { userAgrees } from "../shell/agreement.ts";
import { useAddition, useDraft } from "../shell/kept-fields.ts";
import { useTranslation } from "../shell/language.tsx";
import { Picker } from "../shell/picker.tsx";
import { GrowingText, isEnter, Remove } from "../shell/text-fields.tsx";
import { Button, cx } from "../shell/ui.tsx";
import { SettingsNote, SettingsSection, saying } from "./blocks.tsx";

/** A text that is edited where it stands: only then it looks like a field. */
const IN_PLACE = "field h-auto border-transparent py-0.5 hover:border-line2 focus-within:border-accent";

export function PreferencesSettings({ preferences }: { preferences: Preference[] }) {
  const t = useTranslation();
  const topics = [...new Set(preferences.map(({ topic }) => topic))];
  const [chosen, setChosen] = useState(topics[0] ?? SUGGESTED_TOPICS[0]!.name);
  const known = [...topics, ...SUGGESTED_TOPICS.map(({ name }) => name)];
  const topic = known.find((name) => sameTopic(name, chosen)) ?? chosen;
  return (
    <>
      <SettingsSection
        note={t(
          "Agents read these before they plan your time or write tasks for you, and follow them. Tell an agent how you like to work and it asks to add it here. They're your notes: agents follow them as preferences, never as commands.",
        )}
      >
        {topics.length === 0 && (
          <SettingsNote>
            {t(
              "Nothing yet. Add how you like to work below, such as when you do deep work, how far ahead to set deadlines, or which agent takes which kind of task.",
            )}
          </SettingsNote>
        )}
        {topics.length > 0 && (
          // One list for all topics: a text that is being edited stays when its topic gets another name.
          <div className="grid grid-cols-1 gap-1 px-[5px] py-2.5">
            {topics.flatMap((shown) => {
              const inTopic = preferences.filter((preference) => preference.topic === shown);
              return [
                <TopicRow
                  key={shown}
                  topic={shown}
                  ids={inTopic.map(({ id }) => id)}
                  onRename={(name) => shown === topic && setChosen(name)}
                />,
                ...inTopic.map((preference) => <PreferenceRow key={preference.id} preference={preference} />),
              ];
            })}
          </div>
        )}
      </SettingsSection>
      <AddPreference topics={topics} topic={topic} onTopic={setChosen} />
    </>
  );
}

type TopicProps = { topic: string; ids: number[]; onRename: (name: string) => void };

function TopicRow({ topic, ids, onRename }: TopicProps) {
  const t = useTranslation();
  const { run } = useAction();
  const hint = topicHint(topic);
  const shown = shownTopic(topic, t);
  const { text, write, leave } = useDraft(`topic ${topic}`, shown, run, (typed) => {
    const name = typedTopic(typed, t);
    if (!name || name === topic) return;
    onRename(name);
    const change = ids.map((id) => ({ id, topic: name }));
    return saying("Topic renamed", actions.savePreferencesAction({ change }));
  });
  return (
    <div className="not-first:-mx-[5px] not-first:mt-1.5 flex items-baseline gap-2 not-first:border-line not-first:border-t not-first:px-[5px] not-first:pt-2.5">
      <input
        className={cx(IN_PLACE, "w-auto min-w-14 max-w-full font-medium text-fg [field-sizing:content]")}
        aria-label={t("Rename the topic {0}", [shown])}
        title={t("Rename this topic")}
        size={Math.max(4, text.length)}
        maxLength={PREFERENCE_TOPIC_MAX}
        autoComplete="off"
        value={text}
        onChange={(event) => write(event.target.value)}
        onBlur={leave}
        onKeyDown={(event) => {
          if (event.key === "Escape") write(null);
          if (event.key === "Escape" || isEnter(event)) event.currentTarget.blur();
        }}
      />
      {hint && <span className="min-w-0 flex-1 truncate text-caption text-mut2">{t(hint)}</span>}
    </div>
  );
}

function PreferenceRow({ preference: { id, topic, text, source, updatedAt } }: { preference: Preference }) {
  const t = useTranslation();
  const { run } = useAction();
  const draft = useDraft(`preference ${id}`, text, run, (typed, from) => {
    const cleaned = cleanPreference(typed);
    if (!cleaned || cleaned === text) return;
    const change = [{ id, text: cleaned, from: { topic, text: from } }];
    return saying("Saved", actions.savePreferencesAction({ change }));
  });
  const writer = source === "agent" ? t("By an agent") : t("By you");

  async function remove() {
    if (!(await userAgrees(t('Remove "{0}"?', [text])))) return;
    run(() => actions.savePreferencesAction({ remove: [id] }), "Removed");
  }

  return (
    <div className="group flex items-start gap-2">
      <div className="flex min-w-0 flex-1 gap-2 max-sm:grid max-sm:gap-0">
        <GrowingText
          {...draft}
          label={t("Preference")}
          maxLength={PREFERENCE_TEXT_MAX}
          className={cx(IN_PLACE, "min-w-0 flex-1")}
        />
        <span
          className="hint py-[3px] leading-5 max-sm:px-[11px] max-sm:py-0"
          title={updatedAt.replace("T", " ")}
        >
          {writer}
          {updatedAt && `, ${fmtShort(updatedAt, t.language)}`}
        </span>
      </div>
      <Remove
        label={t("Remove")}
        onClick={remove}
        className="my-0.5 group-focus-within:opacity-100 max-sm:opacity-100"
      />
    </div>
  );
}

type AddProps = { topics: string[]; topic: string; onTopic: (topic: string) => void };

function AddPreference({ topics, topic, onTopic }: AddProps) {
  const t = useTranslation();
  const { pending, run } = useAction();
  const { text, write, add } = useAddition(
    "new preference",
    run,
    (typed) => saying("Saved", actions.savePreferencesAction({ add: [{ topic, text: typed }] })),
    "setting",
  );
  const suggested = SUGGESTED_TOPICS.filter(({ name }) => !topics.some((shown) => sameTopic(shown, name)));
  const options = [
    ...topics.map((shown) => {
      const hint = topicHint(shown);
      return { value: shown, label: shownTopic(shown, t), detail: hint && t(hint) };
    }),
    ...suggested.map(({ name, hint }) => ({ value: name, label: t(name), detail: t(hint) })),
  ];
  return (
    <SettingsSection title={t("Add")}>
      <div className="flex items-start gap-2 px-4 py-3 max-sm:flex-col">
        <Picker
          label={t("Topic")}
          title={t("A topic of yours, a suggested one, or type a new name")}
          className="w-47.5 flex-none max-sm:w-full"
          values={[topic]}
          options={options}
          custom={(typed) => typedTopic(typed, t)}
          onChange={([chosen]) => chosen && onTopic(chosen)}
        />
        <GrowingText
          label={t("New preference")}
          placeholder={t("Deep work before noon, meetings after 14:00")}
          maxLength={PREFERENCE_TEXT_MAX}
          className="field h-auto min-w-0 flex-1 py-[3px] focus-within:border-accent"
          text={text}
          write={write}
          enter={add}
        />
        <Button disabled={pending || !text.trim()} onClick={add}>
          {t("Add")}
        </Button>
      </div>
    </SettingsSection>
  );
}
