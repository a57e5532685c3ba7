import type { ComponentProps } from "react";
import { cx } from "./ui.tsx";

const codeDigits = (typed: string) => typed.replace(/\D/g, "").slice(0, 6);

type Props = Omit<ComponentProps<"input">, "onChange"> & { onChange?: (code: string) => void };

/** For the six digits of an authenticator. A code can be pasted as it is written elsewhere, with blanks. */
export function CodeField({ className, onChange, ...rest }: Props) {
  return (
    <input
      className={cx("field text-center font-mono", className)}
      inputMode="numeric"
      autoComplete="one-time-code"
      placeholder="000000"
      onChange={({ target }) => {
        target.value = codeDigits(target.value);
        onChange?.(target.value);
      }}
      {...rest}
    />
  );
}
