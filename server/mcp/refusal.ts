/** What a tool won't do, in words for the agent: what is wrong, and what to do instead. */
class ToolRefusal extends Error {
  override name = "ToolRefusal";
}

export function refuse(message: string): never {
  throw new ToolRefusal(message);
}
