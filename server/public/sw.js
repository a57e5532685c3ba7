/* Shows what the user's computers push to this browser, and opens the session that it is about. */

const LANGUAGE_CACHE = "tavrenly-language";
const LANGUAGE_KEY = "/__tavrenly-language";

/** How titles end. The computers send them in English, since each browser has a language of its own. */
const POLISH = {
  "asks for your permission": "prosi o zgodę",
  "has a question for you": "ma pytanie do Ciebie",
  "is waiting for you": "czeka na Ciebie",
  "stopped at a usage limit": "wstrzymano po osiągnięciu limitu",
  "is blocked": "jest zablokowane",
  "is partly done": "jest częściowo wykonane",
  "is finished": "jest ukończone",
  "Asks your permission": "Prosi o zgodę",
  "Waiting for you": "Czeka na Ciebie",
  "Has a question": "Ma pytanie",
  "Paused: usage limit": "Wstrzymano: limit użycia",
  "Paused: model at capacity": "Wstrzymano: model jest przeciążony",
  "Conversation open elsewhere": "Rozmowa otwarta gdzie indziej",
  "Paused: agent error": "Wstrzymano: błąd agenta",
  "Check agent startup": "Sprawdź uruchamianie agenta",
  "Send the first message": "Wyślij pierwszą wiadomość",
};

addEventListener("message", (event) => {
  const { kind, language } = event.data ?? {};
  if (event.origin !== location.origin || kind !== "tavrenly-language") return;
  if (language === "en" || language === "pl") event.waitUntil(keepLanguage(language));
});

addEventListener("push", (event) => event.waitUntil(show(event.data)));

addEventListener("notificationclick", (event) => {
  event.notification.close();
  event.waitUntil(open(event.notification.data));
});

async function keepLanguage(language) {
  const cache = await caches.open(LANGUAGE_CACHE);
  await cache.put(LANGUAGE_KEY, new Response(language));
}

async function isPolish() {
  try {
    const cache = await caches.open(LANGUAGE_CACHE);
    const kept = await cache.match(LANGUAGE_KEY);
    return (await kept?.text()) === "pl";
  } catch {
    return false;
  }
}

async function inLanguage(title) {
  if (!(await isPolish())) return title;
  const ending = Object.keys(POLISH).find((words) => title.endsWith(` ${words}`));
  return ending ? title.slice(0, -ending.length) + POLISH[ending] : title;
}

const textOf = (value, max) => (typeof value === "string" ? value.slice(0, max) : "");

/** Browsers take the permission back when a push shows nothing, so one that can't be read is shown too. */
async function show(data) {
  let given = null;
  try {
    given = data.json();
  } catch {}
  const tag = textOf(given?.tag, 60);
  await registration.showNotification(await inLanguage(textOf(given?.title, 120) || "Tavrenly"), {
    body: textOf(given?.body, 300),
    ...(tag && { tag, renotify: true }),
    icon: "/brand/tavrenly-emblem.png",
    badge: "/brand/tavrenly-emblem.png",
    data: textOf(given?.path, 200),
  });
}

async function open(path) {
  const isSafe = /^\/(?!\/)[\w\-./?=&%]*$/.test(path);
  const { href } = new URL(isSafe ? path : "/sessions", location.origin);
  // A page from before the worker can't be led elsewhere until it is the worker's.
  await clients.claim();
  const windows = await clients.matchAll({ type: "window", includeUncontrolled: true });
  const shown = windows.find(({ url, focus }) => focus && new URL(url).origin === location.origin);
  try {
    if (shown) return await ((await shown.navigate(href)) ?? shown).focus();
  } catch {
    // It was closed meanwhile.
  }
  return clients.openWindow(href);
}
