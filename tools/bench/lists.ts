import type { App } from "../../tests/app.ts";
import type { Case, Measurements } from "../bench.ts";

export const PAGES = [
  ["Today", "/today"],
  ["a week", "/calendar/week"],
  ["a month", "/calendar"],
  ["the next two weeks", "/upcoming"],
  ["the timeline", "/timeline"],
  ["the roadmap", "/roadmap"],
  ["the sessions", "/sessions"],
  ["an area", "/area/work"],
] as const;

const measurements: Measurements = async (app) => {
  const get = (path: string, headers?: HeadersInit) => async () =>
    (await app.request(path, { headers })).text();
  const empty = get("/login");
  const agent = await app.connectAgent();
  let said = 0;
  /** One of the six agents at work says something, for which open pages are mostly read again. */
  const report = async () => {
    const given = { task: `DEV-${9999 - (said % 6) * 5}`, message: `Step ${++said} is done` };
    const { isError } = await agent.callTool({ name: "report_progress", arguments: given });
    if (isError) throw new Error(`Nobody works on ${given.task}`);
  };
  const cases: Case[] = [];
  for (const [name, path] of PAGES) {
    cases.push({ name, run: get(path), least: empty });
    cases.push({
      name: `${name}, read again`,
      before: report,
      run: get(...(await refreshOf(app, path))),
      least: empty,
    });
  }
  return [...cases, await tick(app)];
};

/** What an open page asks for when the plan has changed. */
async function refreshOf(app: App, path: string): Promise<[path: string, headers: Record<string, string>]> {
  const page = await app.open(path);
  // Links to other pages are read ahead at any time.
  const asked = page.waitForRequest(
    (request) => request.headers().rsc === "1" && new URL(request.url()).pathname === path,
  );
  await app.actions.updateTaskAction(9000, { title: `New title ${performance.now()}` });
  await page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));
  const request = await asked;
  const headers = Object.entries(request.headers()).filter(([name]) => /^(rsc|next-)/.test(name));
  const { pathname, search } = new URL(request.url());
  await page.context().close();
  return [pathname + search, Object.fromEntries(headers)];
}

/** From the press on a task's tick to the row that says so. */
async function tick(app: App): Promise<Case> {
  const page = await app.open("/area/work");
  const press = () =>
    page.evaluate(async () => {
      const row = document.querySelector<HTMLElement>(".task-row:not(.closed)")!;
      const title = row.textContent;
      const isOpen = () =>
        [...document.querySelectorAll(".task-row:not(.closed)")].some((other) => other.textContent === title);
      row.querySelector<HTMLElement>(".tick")!.click();
      while (isOpen()) await new Promise(requestAnimationFrame);
    });
  return {
    name: "a tick until its row shows it",
    // Rows ticked before stay until the pointer has left.
    before: () =>
      page.evaluate(() => {
        document.documentElement.dispatchEvent(new MouseEvent("mouseleave"));
      }),
    run: press,
    least: () => page.evaluate(() => new Promise(requestAnimationFrame)),
  };
}

export default measurements;
