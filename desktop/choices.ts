import type { Language, Theme } from "../server/domain/types.ts";

// What goes between a page and the desktop process is checked on both sides.

export const isLanguage = (value: unknown): value is Language => value === "en" || value === "pl";
export const isTheme = (value: unknown): value is Theme => value === "dark" || value === "light";
