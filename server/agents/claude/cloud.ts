export const page = "https://claude.ai/code";
export const send = "--cloud";
export const pull = "--teleport";
