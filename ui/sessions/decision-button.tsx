import type { ComponentProps } from "react";
import { once } from "../shell/presses.ts";
import { Button } from "../shell/ui.tsx";

type DecisionProps = ComponentProps<typeof Button> & { onClick: () => void };

/**
 * Allows or refuses. The next request takes the place of a decided one at once: the second press of a double click
 * would decide what nobody has read.
 */
export function DecisionButton({ onClick, ...rest }: DecisionProps) {
  return <Button {...rest} onClick={once(onClick)} />;
}
