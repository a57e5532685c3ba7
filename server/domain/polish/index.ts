import type { Day, Month } from "date-fns";
import { pl } from "date-fns/locale/pl";
import { APP_LABEL, CLOUD_LABEL } from "../agents.ts";
import actions from "./actions.json" with { type: "json" };
import calendar from "./calendar.json" with { type: "json" };
import cloud from "./cloud.json" with { type: "json" };
import computers from "./computers.json" with { type: "json" };
import dates from "./dates.json" with { type: "json" };
import desktop from "./desktop.json" with { type: "json" };
import execution from "./execution.json" with { type: "json" };
import labels from "./labels.json" with { type: "json" };
import notes from "./notes.json" with { type: "json" };
import notifications from "./notifications.json" with { type: "json" };
import onboarding from "./onboarding.json" with { type: "json" };
import projects from "./projects.json" with { type: "json" };
import quickAdd from "./quick-add.json" with { type: "json" };
import remote from "./remote.json" with { type: "json" };
import roadmap from "./roadmap.json" with { type: "json" };
import rules from "./rules.json" with { type: "json" };
import { sentenceTranslator } from "./sentences.ts";
import sessions from "./sessions.json" with { type: "json" };
import settings from "./settings.json" with { type: "json" };
import shell from "./shell.json" with { type: "json" };
import signIn from "./sign-in.json" with { type: "json" };
import store from "./store.json" with { type: "json" };
import tasks from "./tasks.json" with { type: "json" };
import timeline from "./timeline.json" with { type: "json" };
import week from "./week.json" with { type: "json" };
import work from "./work.json" with { type: "json" };

// The reader is addressed as "Ty", with a capital letter: "Twoje zadania", "czeka na Ciebie". A text that carries a
// number avoids the noun's forms: "Terminy: {0}". The planner's own words, so that all rooms say the same:
//
//   task zadanie · sub-task podzadanie · project projekt · area obszar · label etykieta · activity wydarzenie
//   due date, deadline, target date termin · planned zaplanowane · estimate szacowany czas
//   focus time czas skupienia · time block blok czasu · Done when warunki ukończenia · workspace folder roboczy
//   task note notatka zadania · session sesja · report raport · request prośba · changes to a report uwagi
//   finished by an agent ukończone · done gotowe · needs wymaga · outside session sesja spoza Tavrenly
//   connect, link połącz · merge scal · sign in zaloguj się · two-factor sign-in logowanie dwuetapowe
//   its code kod weryfikacyjny · settings Ustawienia · computer komputer

const rooms: Record<string, string>[] = [
  actions,
  calendar,
  cloud,
  computers,
  dates,
  desktop,
  execution,
  labels,
  notes,
  notifications,
  onboarding,
  projects,
  quickAdd,
  remote,
  roadmap,
  rules,
  sessions,
  settings,
  shell,
  signIn,
  store,
  tasks,
  timeline,
  week,
  work,
];

/** The Polish text of every English one. */
const texts: ReadonlyMap<string, string> = new Map(rooms.flatMap((room) => Object.entries(room)));

/** For 1, for numbers that end in 2, 3 or 4, and for the rest. */
const nouns = {
  activity: ["wydarzenie", "wydarzenia", "wydarzeń"],
  area: ["obszar", "obszary", "obszarów"],
  "area workspace": ["folder roboczy obszaru", "foldery robocze obszarów", "folderów roboczych obszarów"],
  computer: ["komputer", "komputery", "komputerów"],
  commit: ["commit", "commity", "commitów"],
  deadline: ["termin", "terminy", "terminów"],
  file: ["plik", "pliki", "plików"],
  hook: ["hook", "hooki", "hooków"],
  "more file": ["kolejny plik", "kolejne pliki", "kolejnych plików"],
  "older commit": ["starszy commit", "starsze commity", "starszych commitów"],
  plugin: ["wtyczka", "wtyczki", "wtyczek"],
  project: ["projekt", "projekty", "projektów"],
  session: ["sesja", "sesje", "sesji"],
  skill: ["umiejętność", "umiejętności", "umiejętności"],
  task: ["zadanie", "zadania", "zadań"],
  workspace: ["folder roboczy", "foldery robocze", "folderów roboczych"],
} as const;

export type Noun = keyof typeof nouns;

function nounFor(count: number, noun: Noun): string {
  const [one, few, many] = nouns[noun];
  if (count === 1) return one;
  const isTeen = Math.floor(count / 10) % 10 === 1;
  return !isTeen && [2, 3, 4].includes(count % 10) ? few : many;
}

const WEEKDAYS = "sun mon tue wed thu fri sat".split(" ");
const MONTHS = "jan feb mar apr may jun jul aug sep oct nov dec".split(" ");

/** "Wed, 30 Dec", as the server writes a day into its sentences. */
function dayInPolish(value: string): string | null {
  const [, weekday = "", day, month = ""] = /^(\w{3}), (\d{1,2}) (\w{3})$/.exec(value.toLowerCase()) ?? [];
  const [weekdayAt, monthAt] = [WEEKDAYS.indexOf(weekday), MONTHS.indexOf(month)];
  if (weekdayAt < 0 || monthAt < 0) return null;
  const width = "abbreviated";
  return `${pl.localize.day(weekdayAt as Day, { width })}, ${day} ${pl.localize.month(monthAt as Month, { width })}`;
}

const ownNames = [...Object.values(APP_LABEL), ...Object.values(CLOUD_LABEL)];

export const polish = {
  texts,
  locale: pl,
  nounFor,
  sentence: sentenceTranslator(texts, dayInPolish, ownNames),
};

export type Polish = typeof polish;
