import { useAction } from "./action.ts";
import { Icon } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import { Popover, PopoverItem, PopoverLabel, PopoverLink, PopoverSeparator, usePopover } from "./popover.tsx";
import { signOut } from "./sign-out.ts";

const WIDTH = 240;

/** Beside this point the menu ends where the button does. */
function underButton(button: Element) {
  const { right, bottom } = button.getBoundingClientRect();
  return { x: right - WIDTH - 6, y: bottom + 4 };
}

/** Who is signed in, and the way out. */
export function AccountMenu({ email }: { email: string }) {
  const t = useTranslation();
  const { pending, run } = useAction();
  const { anchor, close, trigger } = usePopover(underButton);
  return (
    <>
      <button
        type="button"
        className="icon-btn"
        aria-label={t("Account: {0}", [email])}
        title={email}
        {...trigger}
      >
        <span className="grid size-6 place-items-center rounded-full border border-line2 bg-raised font-medium text-caption text-fg2">
          {email.charAt(0).toUpperCase()}
        </span>
      </button>
      {anchor && (
        <Popover anchor={anchor} width={WIDTH} onClose={close}>
          <PopoverLabel>{t("Signed in as")}</PopoverLabel>
          <p className="truncate px-2.5 pb-1.5 text-fg" title={email}>
            {email}
          </p>
          <PopoverSeparator />
          <PopoverLink icon={<Icon name="settings" size={14} />} href="/settings" onClick={close}>
            {t("Settings")}
          </PopoverLink>
          <PopoverItem
            icon={<Icon name="arrowRight" size={14} />}
            onClick={() => {
              if (!pending) run(signOut);
            }}
          >
            {pending ? t("Signing out…") : t("Sign out")}
          </PopoverItem>
        </Popover>
      )}
    </>
  );
}
