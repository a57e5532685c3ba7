import { useTranslation } from "../shell/language.tsx";

/** They turn the direction of the text around them and show nothing: code could read other than it runs. */
const TURNS = /([\u202A-\u202E\u2066-\u2069])/;

const nameOf = (turn: string) => `U+${turn.charCodeAt(0).toString(16).toUpperCase()}`;

/** For where only plain text can stand. */
export const withTurnsNamed = (text: string) => text.replace(new RegExp(TURNS, "g"), nameOf);

/** Code or a file's name, in the order in which its characters stand. */
export function SourceText({ text }: { text: string }) {
  const t = useTranslation();
  if (!TURNS.test(text)) return text;
  return text.split(TURNS).map((piece, index) =>
    index % 2 === 0 ? (
      piece
    ) : (
      <span
        // biome-ignore lint/suspicious/noArrayIndexKey: the pieces have no other name and never move
        key={index}
        className="mx-px rounded-mark px-0.5 text-danger inset-ring inset-ring-danger-line"
        title={t("Hidden character that changes the order in which text shows")}
      >
        {nameOf(piece)}
      </span>
    ),
  );
}
