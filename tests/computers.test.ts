import { readFileSync } from "node:fs";
import { join } from "node:path";
import { Client, StreamableHTTPClientTransport } from "@modelcontextprotocol/client";
import { expect, test } from "vitest";
import { startApp } from "./app.ts";

test("this computer shows its agents as soon as they are found, and connects one that then reaches the plan", async () => {
  const app = await startApp({ agents: true, device: { name: "Desk" } });
  const page = await app.open("/settings/computers");
  page.on("dialog", (dialog) => dialog.accept());
  const claude = page.getByRole("region", { name: "Claude Code" });
  await claude.getByText("Claude account · Max").waitFor();
  await claude.getByText("Tavrenly: not connected").waitFor();
  await claude.getByRole("button", { name: "Connect" }).click();
  await claude.getByText("Tavrenly", { exact: true }).waitFor();
  expect(await claude.getByRole("button", { name: "Connect" }).count()).toBe(0);

  const { mcpServers } = JSON.parse(readFileSync(join(app.folder, "home/.claude.json"), "utf8"));
  const { url, headers } = mcpServers.tavrenly;
  const agent = new Client({ name: "test", version: "1.0.0" });
  await agent.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }));

  await page.getByRole("button", { name: "Rename Desk" }).click();
  await page.keyboard.type("Laptop");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Laptop" }).waitFor();

  // Its session waits for the user.
  await page.getByRole("link", { name: /waiting for you/ }).click();
  await page.waitForURL(/\/sessions\?s=/);
});
