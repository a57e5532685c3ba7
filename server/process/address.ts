/** Where this computer's server answers. */
export function localOrigin(): string {
  const port = Number(process.env.PORT);
  return `http://127.0.0.1:${Number.isInteger(port) && port > 0 && port < 65536 ? port : 4319}`;
}

/** This computer's MCP endpoint, for agents on it. */
export const mcpUrl = () => `${localOrigin()}/api/mcp`;
