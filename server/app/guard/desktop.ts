import { type Verdict, verdicts } from "./verdict.ts";
import { browserHost, isUiKey, presentedKey, startedByApp, UI_COOKIE, uiKey } from "./window-key.ts";

const LOOPBACK = ["127.0.0.1", "localhost", "[::1]"];

/** Agents, their hooks and the browser that finishes a sign-in come here without the window key. */
const OPEN = [
  /^\/api\/mcp\/?$/,
  /^\/api\/sessions\/[0-9a-f]{16}\/(ended|signal|permission|usage)$/,
  /^\/api\/health$/,
  /^\/auth\/(callback|done)$/,
];

/* not translated */
const refusal = () => `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>Tavrenly</title>
<style>
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #111; color: #bbb; font: 14px system-ui; }
p { max-width: 420px; line-height: 1.6; text-align: center; }
</style>
</head>
<body><p>Tavrenly only opens in its own window.<br>${startedByApp() ? "Open it from the Start Menu or the tray icon." : "Run npm start again, also while it runs: it prints the address that opens it here."}</p></body>
</html>
`;

/** The guard of a server on the user's own computer: only this computer's windows and agents get in. */
export function guardDesktop(request: Request): Verdict {
  const { answer, pass } = verdicts("desktop", request);
  const url = new URL(request.url);
  const host = request.headers.get("host") ?? "";

  // A foreign site can name a host of its own that leads here, so the address alone proves nothing.
  const name = host.replace(/:\d+$/, "").toLowerCase();
  if (!LOOPBACK.includes(name) && (startedByApp() || name !== browserHost())) {
    return answer("Tavrenly only answers on 127.0.0.1", 403);
  }

  if (url.pathname === "/unlock" && !startedByApp()) {
    if (!isUiKey(url.searchParams.get("key"))) return answer("That link isn't current.", 403);
    return answer(null, 307, {
      Location: `http://${host}/today`,
      "Set-Cookie": `${UI_COOKIE}=${uiKey()}; Path=/; HttpOnly; SameSite=Strict`,
    });
  }

  if (OPEN.some((path) => path.test(url.pathname)) || isUiKey(presentedKey(request.headers))) return pass();
  return answer(refusal(), 401, { "Content-Type": "text/html; charset=utf-8" });
}
