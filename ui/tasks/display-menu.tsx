import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Popover, PopoverItem, PopoverLabel, PopoverSeparator, usePopover } from "../shell/popover.tsx";
import { Button } from "../shell/ui.tsx";
import { chooseDisplay } from "./task-display.ts";
import { DEFAULT_DISPLAY, ORDER_LABEL, type TaskDisplay } from "./task-groups.ts";

const WIDTH = 200;

/** A popover opens 6 pixels beside its anchor: this one ends where its button does, under it. */
function under(button: Element) {
  const { right, bottom } = button.getBoundingClientRect();
  return { x: right - WIDTH - 6, y: bottom + 4 };
}

const ORDERS = Object.keys(ORDER_LABEL) as TaskDisplay["order"][];

/** Chooses how all task lists group and order. */
export function DisplayMenu({ display, groupedBy }: { display: TaskDisplay; groupedBy: string }) {
  const t = useTranslation();
  const { anchor, close, trigger } = usePopover(under);
  const { group, order } = display;
  const chosen = [group === "label" && t("By label"), order !== "default" && t(ORDER_LABEL[order])].filter(
    Boolean,
  );
  const check = (isChosen: boolean) => isChosen && <Icon name="check" size={14} />;
  return (
    <>
      <Button variant="ghost" aria-label={t("Display")} {...trigger}>
        <Icon name="timeline" size={14} />
        <span className="wide">{chosen.join(" · ") || t("Display")}</span>
      </Button>
      {anchor && (
        <Popover anchor={anchor} width={WIDTH} onClose={close}>
          <PopoverLabel>{t("Group by")}</PopoverLabel>
          <PopoverItem
            hint={check(group === "default")}
            onClick={() => chooseDisplay({ group: "default", order })}
          >
            {groupedBy}
          </PopoverItem>
          <PopoverItem
            hint={check(group === "label")}
            onClick={() => chooseDisplay({ group: "label", order })}
          >
            {t("Label")}
          </PopoverItem>
          <PopoverSeparator />
          <PopoverLabel>{t("Order by")}</PopoverLabel>
          {ORDERS.map((value) => (
            <PopoverItem
              key={value}
              hint={check(value === order)}
              onClick={() => chooseDisplay({ group, order: value })}
            >
              {t(ORDER_LABEL[value])}
            </PopoverItem>
          ))}
          {chosen.length > 0 && (
            <>
              <PopoverSeparator />
              <PopoverItem
                onClick={() => {
                  chooseDisplay(DEFAULT_DISPLAY);
                  close();
                }}
              >
                {t("Reset")}
              </PopoverItem>
            </>
          )}
        </Popover>
      )}
    </>
  );
}
