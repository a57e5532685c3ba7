export * as conversations from "./conversations.ts";
export * as following from "./following.ts";
export * as launch from "./launch.ts";
export * as settings from "./settings.ts";
export * as tool from "./tool.ts";
