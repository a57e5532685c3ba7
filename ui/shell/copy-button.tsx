import type { Translator } from "../../server/domain/translate.ts";
import { useTranslation } from "./language.tsx";
import { Button, toast } from "./ui.tsx";

type Props = {
  text: string;
  /** In the user's language: what it copies. */
  name: string;
  label?: string;
  /** What is said when the browser lets nothing be copied. */
  refusal?: string;
};

export function CopyButton({ text, name, label, refusal = "Couldn't copy" }: Props) {
  const t = useTranslation();
  return (
    <Button size="sm" onClick={() => copy(text, name, refusal, t)}>
      {label ?? t("Copy")}
    </Button>
  );
}

async function copy(text: string, name: string, refusal: string, t: Translator) {
  const isCopied = await navigator.clipboard.writeText(text).then(
    () => true,
    () => copiedByHand(text),
  );
  if (isCopied) toast(t("{0} copied", [name]));
  else toast(t(refusal), "error");
}

/** Some browsers let only what is selected be copied. */
function copiedByHand(text: string): boolean {
  const field = document.createElement("textarea");
  Object.assign(field, { value: text, readOnly: true });
  field.style.cssText = "position: fixed; opacity: 0";
  document.body.append(field);
  field.select();
  const isCopied = document.execCommand("copy");
  field.remove();
  return isCopied;
}
