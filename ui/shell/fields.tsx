import { type ComponentProps, type ReactNode, useId } from "react";
import { cx, Menu, type MenuItem } from "./ui.tsx";

/** A field of a `fields` list and what it is set to. */
export function FieldRow({ label, children }: { label: string; children: ReactNode }) {
  const id = useId();
  return (
    <>
      <dt id={id}>{label}</dt>
      <dd>
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset says too much for one control */}
        <div role="group" aria-labelledby={id}>
          {children}
        </div>
      </dd>
    </>
  );
}

type ValueProps = ComponentProps<"button"> & {
  icon?: ReactNode;
  /** What else there is to know about the value. */
  aside?: ReactNode;
  unset?: boolean;
};

/** What is chosen, as a button that opens the choices. */
export function Value({ icon, aside, unset, className, children, ...rest }: ValueProps) {
  return (
    <button type="button" className={cx("value", unset && "unset", className)} {...rest}>
      {icon && <span className="icon">{icon}</span>}
      <span className="truncate">{children}</span>
      {aside && <span className="whole">{aside}</span>}
    </button>
  );
}

type ChoiceProps<Chosen extends string> = ValueProps & {
  items: MenuItem<Chosen>[];
  onChoose: (value: Chosen) => void;
  /** Of the choices. */
  width?: number;
};

/** A value that is chosen from a menu. */
export function Choice<Chosen extends string>({ items, onChoose, width, ...value }: ChoiceProps<Chosen>) {
  return (
    <Menu className="w-full" trigger={<Value {...value} />} items={items} onSelect={onChoose} width={width} />
  );
}
