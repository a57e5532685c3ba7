/** One value of TOML, as far as settings on a command line use it. Null when the text is none. */
export function tomlValue(text: string): unknown {
  const tokens = text
    .match(/\s*("(?:[^"\\\n]|\\.)*"|'[^'\n]*'|[{}[\],=.]|[\w+-]+|\S)/g)
    ?.map((token) => token.trim());
  if (!tokens) return null;
  const take = (wanted?: string) => {
    const token = tokens.shift();
    if (token === undefined || (wanted && token !== wanted)) throw new SyntaxError(`No TOML: ${text}`);
    return token;
  };
  const scalar = (token: string): unknown => {
    if (token.startsWith("'")) return token.slice(1, -1);
    return JSON.parse(token);
  };
  const listOf = (end: string, item: () => void) => {
    while (tokens[0] !== end) {
      item();
      if (tokens[0] !== end) take(",");
    }
    take(end);
  };
  const value = (): unknown => {
    const token = take();
    if (token === "[") {
      const items: unknown[] = [];
      listOf("]", () => items.push(value()));
      return items;
    }
    if (token !== "{") return scalar(token);
    const table: Record<string, unknown> = {};
    listOf("}", () => {
      const name = take();
      const key = /^['"]/.test(name) ? String(scalar(name)) : name;
      take("=");
      table[key] = value();
    });
    return table;
  };
  try {
    const whole = value();
    return tokens.length === 0 ? whole : null;
  } catch {
    return null;
  }
}
