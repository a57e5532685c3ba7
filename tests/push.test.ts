import { afterAll, beforeAll, expect, test } from "vitest";
import { type Cloud, startCloud } from "../tools/cloud/server.ts";
import { codeOf } from "../tools/cloud/sign-in/codes.ts";
import { prepareAgents } from "./agents-at-work.ts";
import { startHosted } from "./hosted-app.ts";
import { startPushService } from "./push-service.ts";
import { startSignedIn } from "./signed-in.ts";

type Computer = Awaited<ReturnType<typeof startSignedIn>>;

let cloud: Cloud;
let service: Awaited<ReturnType<typeof startPushService>>;
let desk: Computer;
let laptop: Computer;
const ada = { email: "ada@example.com", code: "given" } as const;

beforeAll(async () => {
  [cloud, service] = await Promise.all([startCloud(), startPushService()]);
  const { env } = service;
  [desk, laptop] = await Promise.all([
    startSignedIn(cloud, ada, { agents: true, env, device: { name: "Desk", remoteAnswers: true } }),
    startSignedIn(cloud, { ...ada, minutesAgo: 10 }, { env, device: { name: "Laptop" }, errors: "ignore" }),
  ]);
});
afterAll(async () => {
  service.stop();
  await cloud.stop();
});

/** An agent's question names its computer once the account knows that one. */
const areKnown = () =>
  expect
    .poll(async () => (await cloud.database.query("select count(*)::int as known from devices")).rows)
    .toEqual([{ known: 2 }]);

/** The computer's own agent, at work on a new task. */
async function agentAtWork({ actions, connectAgent }: Computer) {
  const [agent, { key }] = await Promise.all([connectAgent(), actions.createTaskAction({ title: "Paint" })]);
  const call = (name: string, given: object = {}) =>
    agent.callTool({ name, arguments: { task: key, ...given } });
  await call("start_task");
  return { key, call };
}

test("an agent asks for a permission, the phone tells of it, and its user gives it there with a code", async () => {
  const [phone, tablet] = [service.browser("Phone"), service.browser("Tablet")];
  const keys = await Promise.all([desk.actions.pushKeyAction(), laptop.actions.pushKeyAction()]);
  expect(keys[0]).toEqual({ ok: true, publicKey: keys[1].publicKey });
  await desk.actions.savePushSubscriptionAction(phone.subscription);
  await laptop.actions.savePushSubscriptionAction(tablet.subscription);

  await areKnown();
  const { id, key, heard } = await prepareAgents(desk, [
    { call: "report_progress", with: { message: "Halfway" } },
    { hook: "PermissionRequest", with: { tool_name: "Bash", tool_input: { command: "rm  -r\nold" } } },
    { call: "finish_task", with: { summary: "No key", outcome: "blocked" } },
  ]);
  await desk.actions.startSessionAction(id, "claude");
  await expect.poll(() => phone.told).toHaveLength(1);
  const { tag, path } = phone.told[0]!;
  const permission = {
    title: `${key} asks for your permission`,
    body: "Tidy up · Bash: rm -r old",
    tag,
    path,
  };
  expect(phone.told).toEqual([permission]);
  expect(phone.headers[0]).toMatchObject({ ttl: "3600", urgency: "high" });

  const site = await startHosted(cloud);
  const { cookies, secret } = await site.signIn({ ...ada, minutesAgo: 10 });
  const page = await site.open("/login", { width: 390 });
  await page.context().addCookies(cookies);
  await page.goto(path);
  const give = async (code: string) => {
    await page.getByLabel("Two-factor code").fill(code);
    await page.getByRole("button", { name: "Allow", exact: true }).click();
  };
  await give("000000");
  // What the planner offers once would lie over the buttons.
  expect(await page.getByText("Connect your agent").count()).toBe(0);
  await page.getByText("That code didn't work.").waitFor();
  await give(codeOf(secret!));
  await page.getByText("Sent. The agent gets it within a few seconds.").waitFor();
  await expect
    .poll(() => heard("PermissionRequest"))
    .toEqual([expect.stringContaining('"behavior":"allow"')]);
  const blocked = { title: `${key} is blocked`, body: "Tidy up · No key", tag, path };
  for (const { told } of [phone, tablet]) await expect.poll(() => told).toEqual([permission, blocked]);
});

test("a browser that is gone is forgotten, and one that can't be reached now is told the next time", async () => {
  const [gone, failing, silent] = [
    service.browser("", 410),
    service.browser("", 500),
    service.browser("", "nothing"),
  ];
  for (const { subscription } of [gone, failing, silent]) {
    await laptop.actions.savePushSubscriptionAction(subscription);
  }
  const { key, call } = await agentAtWork(laptop);
  const ask = () => call("report_progress", { kind: "question", message: "Blue?" });
  await ask();
  const isKept = "select from push_subscriptions where endpoint = $1";
  const kept = async () => (await cloud.database.query(isKept, [gone.subscription.endpoint])).rows.length;
  await expect.poll(kept).toBe(0);
  await ask();
  for (const { told } of [failing, silent]) await expect.poll(() => told).toHaveLength(2);
  expect(gone.told).toMatchObject([
    { title: `${key} has a question for you`, body: "Paint · Claude Code asks you: Blue?" },
  ]);
  for (const { subscription } of [failing, silent]) {
    expect(await desk.actions.removePushSubscriptionAction(subscription.endpoint)).toMatchObject({
      ok: true,
    });
  }
});

test("of two answers given at once one counts, and a computer may take answers only there", async () => {
  await areKnown();
  const { call } = await agentAtWork(desk);
  const asked = async (question: string) => {
    const answer = call("ask_user", { question });
    const state = async () => (await (await laptop.request("/api/state")).json()).asks;
    await expect.poll(state).toContainEqual(expect.objectContaining({ text: question }));
    const { id } = (await state()).find(({ text }: { text: string }) => text === question);
    return { id, answer };
  };
  const first = await asked("Which colour?");
  const answers = await Promise.all([
    desk.actions.answerAskAction(first.id, "Blue"),
    laptop.actions.answerAskAction(first.id, "Red", codeOf(laptop.secret!)),
  ]);
  expect(answers.map(({ ok }) => ok).sort()).toEqual([false, true]);
  const given = answers[0].ok ? "Blue" : "Red";
  expect(await first.answer).toMatchObject({ content: [{ text: `The user answered:\n${given}` }] });

  await desk.actions.updateDeviceSettingsAction({ remoteAnswers: false });
  const second = await asked("Which brush?");
  expect(await laptop.actions.answerAskAction(second.id, "Wide", "000000")).toEqual({
    ok: false,
    error:
      "Its computer takes answers only there. Answer it there, or turn on Answer from elsewhere in that computer's Settings.",
  });
  await desk.actions.answerAskAction(second.id, "Wide");
  await second.answer;
});

test("a browser in which notifications are turned on shows them, a click opens their session, and a sign-out ends them", async () => {
  const page = await laptop.open("/settings/notifications");
  const context = page.context();
  await context.grantPermissions(["notifications"]);
  const row = (name: string) => page.getByRole("group", { name, exact: true });
  await row("This browser").getByText("Off in this browser.").waitFor();
  // A test's browser has no push service. All else is its own.
  await page.evaluate(({ endpoint, p256dh, auth }) => {
    const subscription = { endpoint, options: {}, toJSON: () => ({ endpoint, keys: { p256dh, auth } }) };
    const answer = async () => subscription as unknown as PushSubscription;
    PushManager.prototype.subscribe = () => {
      PushManager.prototype.getSubscription = answer;
      return answer();
    };
  }, service.browser("").subscription);
  await row("This browser").getByRole("button", { name: "Turn on" }).click();
  await row("This browser").getByText("On in this browser.").waitFor();
  await row("This one").getByText("Chrome on Linux").waitFor();

  const protocol = await context.newCDPSession(page);
  const registered = new Promise<string>((resolve) =>
    protocol.on("ServiceWorker.workerRegistrationUpdated", ({ registrations: [registration] }) => {
      if (registration) resolve(registration.registrationId);
    }),
  );
  await protocol.send("ServiceWorker.enable");
  const registrationId = await registered;
  const push = (data: string) =>
    protocol.send("ServiceWorker.deliverPushMessage", { origin: laptop.site, registrationId, data });
  const [worker] = context.serviceWorkers();
  /** What is shown once this has been pushed, by when the worker may have heard of the page's language. */
  const shownAfter = (told: string | object) =>
    expect.poll(async () => {
      await push(typeof told === "string" ? told : JSON.stringify(told));
      return worker!.evaluate("registration.getNotifications().then((all) => all.map(({ title }) => title))");
    });
  const about = { tag: "session-1", path: "/sessions?s=0123456789abcdef" };
  await shownAfter({ title: "WRK-1 is waiting for you", ...about }).toEqual(["WRK-1 is waiting for you"]);
  await context.addCookies([{ name: "tn_language", value: "pl", url: laptop.site }]);
  await page.reload();
  await shownAfter({ title: "WRK-1 asks for your permission", ...about }).toEqual(["WRK-1 prosi o zgodę"]);

  const click = () =>
    worker!.evaluate(`registration.getNotifications().then(([notification]) => {
      dispatchEvent(new NotificationEvent("notificationclick", { notification }));
    })`);
  await click();
  await page.waitForURL(laptop.site + about.path);
  await shownAfter({ title: "Elsewhere", tag: "session-1", path: "//example.org" }).toEqual(["Elsewhere"]);
  await click();
  await page.waitForURL(`${laptop.site}/sessions`);
  await shownAfter("not ours").toContain("Tavrenly");

  const ended = Promise.withResolvers<void>();
  await page.exposeFunction("ended", ended.resolve);
  await page.evaluate(() => {
    const unsubscribe = () =>
      (globalThis as unknown as { ended: () => Promise<void> }).ended().then(Promise.reject);
    PushManager.prototype.getSubscription = async () => ({ unsubscribe }) as unknown as PushSubscription;
  });
  await page.getByRole("button", { name: "Konto:" }).click();
  await page.getByRole("menuitem", { name: "Wyloguj się" }).click();
  await ended.promise;
  await page.waitForURL("/login");
  const { rows } = await cloud.database.query(
    "select label from push_subscriptions where label like 'Chrome%'",
  );
  expect(rows).toEqual([]);
});
