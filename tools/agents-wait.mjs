// `npm start` runs this beside itself while it installs and builds, in a thread that ends with it. Claude Code gives
// the planner's tools up when it finds nobody there three times; one that is told to wait keeps them.
import { createServer } from "node:http";

const server = createServer((request, response) => {
  // An open page waits for a planner that is silent, and would make way for any other answer.
  if (request.url !== "/api/mcp") request.socket.destroy();
  else response.writeHead(503).end("Tavrenly is starting. Try again in a minute.");
});
// The planner itself says when it can't have its port.
server.on("error", () => {});
server.listen(Number(process.env.PORT || 4320), "127.0.0.1");
