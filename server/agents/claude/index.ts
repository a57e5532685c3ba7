export * as conversations from "./conversations.ts";
export * as hooks from "./hooks.ts";
export * as launch from "./launch.ts";
export * as running from "./running.ts";
export * as settings from "./settings.ts";
export * as tool from "./tool.ts";
