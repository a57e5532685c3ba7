import { Field, field } from "./form.tsx";

type Props = { label: string; again: string; hint: string; autoFocus?: boolean };

/** A password that is chosen, typed twice: the fields `password` and `again`. */
export function NewPassword({ label, again, hint, autoFocus }: Props) {
  const shared = { className: field, type: "password", required: true, maxLength: 72 };
  return (
    <>
      <Field label={label} hint={hint}>
        <input
          {...shared}
          name="password"
          minLength={12}
          autoComplete="new-password"
          // biome-ignore lint/a11y/noAutofocus: where nothing else is asked for
          autoFocus={autoFocus}
        />
      </Field>
      <Field label={again}>
        <input {...shared} name="again" autoComplete="new-password" />
      </Field>
    </>
  );
}
