import { expect, test } from "vitest";
import { isLoopbackCallback, isRegistered, returnPlace } from "./return-address.ts";

test("only what an agent registered is followed, whatever its query", () => {
  const registered = "http://127.0.0.1:5000/callback";
  const cases: [address: unknown, registered: unknown, follows: boolean][] = [
    ["http://127.0.0.1:5000/callback?code=1#x", registered, true],
    ["http://127.0.0.1:5001/callback?code=1", registered, false],
    ["https://127.0.0.1:5000/callback", registered, false],
    ["http://127.0.0.1:5000/other", registered, false],
    ["http://127.0.0.1:5000@evil.example/callback", registered, false],
    ["cursor://mcp/back?code=1", "cursor://mcp/back", true],
    ["javascript:alert(1)", "javascript:alert(1)", false],
    [" JavaScript:alert(1)", "javascript:alert(1)", false],
    ["data:text/html,x", "data:text/html,x", false],
    ["nonsense", "nonsense", false],
    [null, registered, false],
  ];
  for (const [address, known, follows] of cases) {
    expect([address, isRegistered(address, known)]).toEqual([address, follows]);
  }
});

test("an agent on this computer is told from one elsewhere", () => {
  const places: [address: string, isLocal: boolean, place: string | null][] = [
    ["http://localhost:5000/callback", true, "localhost:5000"],
    ["http://[::1]/", true, "[::1]"],
    ["http://127.0.0.1.example.com/", false, "127.0.0.1.example.com"],
    ["http://user@127.0.0.1:5000/", false, "127.0.0.1:5000"],
    ["cursor:/mcp/back", false, "cursor"],
    ["nonsense", false, null],
  ];
  for (const [address, isLocal, place] of places) {
    expect([isLoopbackCallback(address), returnPlace(address)]).toEqual([isLocal, place]);
  }
});
