import { expect, test } from "vitest";
import { toDateStr } from "./dates.ts";
import { parseQuickAdd, parseWhen, type QuickAddResult } from "./parse.ts";
import { formatDate } from "./translate.ts";

const WEDNESDAY = "2026-03-04T09:00";

const NOTHING: QuickAddResult = {
  title: "",
  date: null,
  hasTime: false,
  timeOnly: false,
  priority: null,
  labels: [],
  projectQuery: null,
  durationMin: null,
  weekly: false,
  tokens: [],
};

test("a line comes apart into its pieces, each with its place in the text as typed", () => {
  const now = new Date(WEDNESDAY);
  expect(parseQuickAdd("Write report tomorrow !high #Work #docs @Site for 90 min", now)).toEqual({
    ...NOTHING,
    title: "Write report",
    date: "2026-03-05",
    priority: 2,
    labels: ["work", "docs"],
    projectQuery: "site",
    durationMin: 90,
    tokens: [
      { kind: "date", text: "tomorrow", index: 13 },
      { kind: "priority", text: "!high", index: 22 },
      { kind: "label", text: "#Work", index: 28 },
      { kind: "label", text: "#docs", index: 34 },
      { kind: "project", text: "@Site", index: 40 },
      { kind: "duration", text: "for 90 min", index: 46 },
    ],
  });
  expect(parseQuickAdd("Spotkanie w piątek o 10:30 przez 2 godz.", now)).toEqual({
    ...NOTHING,
    title: "Spotkanie",
    date: "2026-03-06T10:30",
    hasTime: true,
    durationMin: 120,
    tokens: [
      { kind: "date", text: "w piątek o 10:30", index: 10 },
      { kind: "duration", text: "przez 2 godz.", index: 27 },
    ],
  });
  expect(parseQuickAdd("", now)).toEqual(NOTHING);
});

test("marks count after white space, and the last of several decides", () => {
  const cases: [typed: string, result: Partial<QuickAddResult>][] = [
    ["a !1 and !LOW", { title: "a and", priority: 4 }],
    ["!średni", { title: "", priority: 3 }],
    ["!5 !highest a!high", { title: "!5 !highest a!high", priority: null }],
    ["#a#b #Żółty-1", { title: "#b", labels: ["a", "żółty-1"] }],
    ["Review #482 and #2-factor", { title: "Review and", labels: ["482", "2-factor"] }],
    ["#jutro", { labels: ["jutro"], date: null }],
    ["for 0 min", { durationMin: 0 }],
    ["na 2,5 godziny", { durationMin: 150 }],
    ["for 1.25 h przez 20minut", { durationMin: 20, title: "" }],
    ["for 1h 30m", { durationMin: 90, title: "" }],
    ["for 5 meters", { title: "for 5 meters", durationMin: null }],
    ["Plan for 2 hours", { title: "Plan", durationMin: 120, date: null }],
    ["weekly report friday", { title: "report", weekly: true }],
    ["Gym weekly friday", { title: "Gym", weekly: true }],
    ["Standup every monday 9:30", { title: "Standup", weekly: true, date: "2026-03-09T09:30" }],
    ["Gym at 7 on mondays", { title: "Gym", weekly: true, date: "2026-03-09T07:00" }],
    ["Siłownia co wtorek", { title: "Siłownia", weekly: true, date: "2026-03-10" }],
    ["Review friday 10:00-11:30", { title: "Review", durationMin: 90 }],
    ["Warsztaty w piątek 2-4", { title: "Warsztaty", date: "2026-03-06T14:00", durationMin: 120 }],
    ["Lunch from 12 to 1", { title: "Lunch", durationMin: 60 }],
    ["Gas man between 2 and 4pm tomorrow", { title: "Gas man", date: "2026-03-05T14:00", durationMin: 120 }],
    ["Gas man friday between 2 and 4", { title: "Gas man", date: "2026-03-06T14:00", durationMin: 120 }],
    ["Gas man friday between 8 and 12", { title: "Gas man", date: "2026-03-06T08:00", durationMin: 240 }],
    ["Friday between 8 and 12 gas man", { title: "gas man", date: "2026-03-06T08:00", durationMin: 240 }],
    ["Kurier między 14 a 16 jutro", { title: "Kurier", date: "2026-03-05T14:00", durationMin: 120 }],
    ["Jutro między 14 a 16 kurier", { title: "kurier", date: "2026-03-05T14:00", durationMin: 120 }],
    ["Kurier 15.03 między 14 a 16", { title: "Kurier", date: "2026-03-15T14:00", durationMin: 120 }],
    ["W sobotę od 9 do 14 warsztaty", { title: "warsztaty", date: "2026-03-07T09:00", durationMin: 300 }],
    ["Kurier jutro w godz. 14-16", { title: "Kurier", date: "2026-03-05T14:00", durationMin: 120 }],
    ["Spotkanie od 14 do 15:30", { title: "Spotkanie", durationMin: 90 }],
    ["Joga w każdą środę", { title: "Joga", weekly: true }],
    ["Joga kazdy wtorek", { title: "Joga", weekly: true }],
    ["Joga we wtorki o 18", { title: "Joga", weekly: true, date: "2026-03-10T18:00" }],
    ["Joga w niedziele o 9", { title: "Joga", weekly: false, date: "2026-03-08T09:00" }],
    ["Siłownia co tydzień", { title: "Siłownia", weekly: true }],
    ["biweekly, every weekend", { title: "biweekly, every", weekly: false }],
  ];
  for (const [typed, result] of cases) {
    expect(parseQuickAdd(typed, new Date(WEDNESDAY)), typed).toMatchObject(result);
  }
});

test("the first date is taken out of the title, whatever stands around it", () => {
  const cases: [typed: string, title: string, date: string | null][] = [
    ["write tomorrow, send friday", "write, send friday", "2026-03-05"],
    ["Update .env tomorrow", "Update .env", "2026-03-05"],
    ["Zadzwonić  jutro ...", "Zadzwonić...", "2026-03-05"],
    ["Dentist friday at 15:30", "Dentist", "2026-03-06T15:30"],
    ["Tax return 5/6", "Tax return", "2026-05-06"],
    ["Wizyta 12 marca o 14.15", "Wizyta", "2026-03-12T14:15"],
    ["Submit the report by friday", "Submit the report", "2026-03-06"],
    ["Cook for saturday guests", "Cook for guests", "2026-03-07"],
    ["Send by friday the invoice", "Send the invoice", "2026-03-06"],
    ["Book a table for friday at Luigi's", "Book a table at Luigi's", "2026-03-06"],
    ["Groceries for the weekend", "Groceries", "2026-03-07"],
    ["Ship it by the weekend", "Ship it", "2026-03-07"],
    ["Move the meeting to friday", "Move the meeting", "2026-03-06"],
    ["Pay the bill (due 15 march)", "Pay the bill", "2026-03-15"],
    ["Book the trip in march", "Book the trip", "2026-03-04"],
    ["Urlop w maju", "Urlop", "2026-05-01"],
    ["Book the trip in april", "Book the trip", "2026-04-01"],
    ["Zapłać czynsz do 10 marca", "Zapłać czynsz", "2026-03-10"],
    ["Things to do tomorrow", "Things to do", "2026-03-05"],
    ["Urlop maj", "Urlop", "2026-05-01"],
    ["You may call", "You may call", null],
    ["Movie night friday", "Movie night", "2026-03-06"],
    ["Lunch at 12 eat out", "Lunch eat out", "2026-03-04T12:00"],
    ["Friday 10:00 CT scan", "CT scan", "2026-03-06T10:00"],
    ["Kolacja o 19:00 +3 osoby", "Kolacja +3 osoby", "2026-03-04T19:00"],
    ["Friday 10:00 call EST", "call EST", "2026-03-06T10:00"],
    // In Warsaw.
    ["Launch 2026-03-05T10:00Z", "Launch", "2026-03-05T11:00"],
    ["Jutro 10:00 lis i gęś", "lis i gęś", "2026-03-05T10:00"],
    ["Friday 14:00 day trip", "day trip", "2026-03-06T14:00"],
    ["Friday 14:00 S3 migration", "S3 migration", "2026-03-06T14:00"],
    ["Dinner at 19:00 - 2 people", "Dinner - 2 people", "2026-03-04T19:00"],
    ["Kolacja o 19:00 a potem kino", "Kolacja a potem kino", "2026-03-04T19:00"],
    ["Tomorrow 15:00 PM sync", "PM sync", "2026-03-05T15:00"],
    ["Trip a week from friday 10:00 EST", "Trip EST", "2026-03-13T10:00"],
    ["Friday standup at 9:30", "standup", "2026-03-06T09:30"],
    ["At 15:00 coffee with Tom on friday", "coffee with Tom", "2026-03-06T15:00"],
    ["Friday: call mom", "call mom", "2026-03-06"],
    ["Buy milk, eggs, friday!", "Buy milk, eggs!", "2026-03-06"],
    ["Call mom (friday)", "Call mom", "2026-03-06"],
    ["Holidays from 12 june to 20 june", "Holidays", "2026-06-12"],
    ["Umyć okna w przyszły weekend", "Umyć okna", "2026-03-14"],
    ["Lunch at 1", "Lunch", "2026-03-04T13:00"],
    ["Lunch @ noon", "Lunch", "2026-03-04T12:00"],
    ["Train at 4:50", "Train", "2026-03-05T04:50"],
    ["Pociąg o 4:15", "Pociąg", "2026-03-05T04:15"],
    ["Kolacja o 7 wieczorem", "Kolacja", "2026-03-04T19:00"],
    ["Wizyta 10.03.2026", "Wizyta", "2026-03-10"],
    ["Plan the sprint next week thursday 14:00", "Plan the sprint", "2026-03-12T14:00"],
    ["Spotkanie za tydzień w piątek", "Spotkanie", "2026-03-13"],
    ["Oddać książki za dwa tygodnie", "Oddać książki", "2026-03-18"],
    ["Wizyta 7.04. godz. 8:15", "Wizyta", "2026-04-07T08:15"],
    ["Wyjazd od 12.04 do 15.04", "Wyjazd", "2026-04-12"],
    ["Wyjazd od 12 kwietnia do 3 maja", "Wyjazd", "2026-04-12"],
    ["Zadzwonić do Ani za 30 min.", "Zadzwonić do Ani", "2026-03-04T09:30"],
    ["Odebrać paczkę do 18:00", "Odebrać paczkę", "2026-03-04T18:00"],
    ["Przeczytać umowę do jutra", "Przeczytać umowę", "2026-03-05"],
    ["Opłacić OC 15.04.2026 r.", "Opłacić OC", "2026-04-15"],
    ["Szkolenie od czwartku do soboty", "Szkolenie", "2026-03-05"],
    ["Spotkanie od 10 do 12 w piątek", "Spotkanie", "2026-03-06T10:00"],
    ["Taxes by the end of march", "Taxes", "2026-03-31"],
    ["Podatek do końca marca", "Podatek", "2026-03-31"],
    ["Pay rent by the 1st !high", "Pay rent", "2026-04-01"],
    ["Dinner on the 31st at 7pm", "Dinner", "2026-03-31T19:00"],
    ["Ship 3 days before the 15th", "Ship", "2026-03-12"],
    ["Holiday for 2 weeks from monday", "Holiday for 2 weeks", "2026-03-09"],
    ["Spotkanie w piątek za 2 tygodnie", "Spotkanie", "2026-03-20"],
    ["Sync in two weeks on friday", "Sync", "2026-03-20"],
    ["Pod koniec miesiąca rozliczenie", "rozliczenie", "2026-03-31"],
    ["Remont w przyszłym miesiącu", "Remont", "2026-04-04"],
    ["Trip a week from today", "Trip", "2026-03-11"],
    ["Trip 2 weeks from monday at 10", "Trip", "2026-03-23T10:00"],
    ["Trip 2 weeks after monday", "Trip", "2026-03-23"],
    ["Pack a day before wednesday", "Pack", "2026-03-10"],
    ["Wyjazd za tydzień od piątku", "Wyjazd", "2026-03-13"],
    ["PIT do 30.04", "PIT", "2026-04-30"],
    ["Dentist tues 8:30", "Dentist", "2026-03-10T08:30"],
    ["Lunch with Sam weds.", "Lunch with Sam.", "2026-03-04"],
    ["Dentist at 8 mon", "Dentist", "2026-03-09T08:00"],
    ["Dentist at 10:00 March 20", "Dentist", "2026-03-20T10:00"],
    ["Dentist at 8.30 March 20", "Dentist", "2026-03-20T08:30"],
    ["Dentist at 10 March 20", "Dentist", "2026-03-20T10:00"],
    ["Dentist 12th at 10", "Dentist", "2026-03-12T10:00"],
    ["Rent due 1st", "Rent", "2026-04-01"],
    ["Dinner with Jo fri 13th 8pm", "Dinner with Jo", "2026-03-13T20:00"],
    ["Review friday 2nd draft", "Review 2nd draft", "2026-03-06"],
    ["Report by 12 mar", "Report", "2026-03-12"],
    ["Pick up the parcel after 4 tomorrow", "Pick up the parcel", "2026-03-05T16:00"],
    ["Send the report friday by 5 to Tom", "Send the report to Tom", "2026-03-06T17:00"],
    ["Party friday for about 5 people", "Party for about 5 people", "2026-03-06"],
    ["Pay invoice 3/12", "Pay invoice", "2026-03-12"],
    ["Pay invoice 125/12 tomorrow", "Pay invoice 125/12", "2026-03-05"],
    ["Pay Sam £20 on friday", "Pay Sam £20", "2026-03-06"],
    ["Czynsz 10 marca 2100 zł", "Czynsz 2100 zł", "2026-03-10"],
    ["Parents evening 10 March 5:10pm", "Parents evening", "2026-03-10T17:10"],
    ["Viewing at 14 Elm Road saturday 11am", "Viewing at 14 Elm Road", "2026-03-07T11:00"],
    ["Maths ex 5 p 12 for tomorrow", "Maths ex 5 p 12", "2026-03-05"],
    ["Buy milk etc., friday", "Buy milk etc.", "2026-03-06"],
    ["Zapłacić fakturę 3/12 do piątku", "Zapłacić fakturę 3/12", "2026-03-06"],
    ["Umówić 3/12 wizytę", "Umówić wizytę", "2026-03-12"],
    ["Set the font to 12 pt tomorrow", "Set the font to 12 pt", "2026-03-05"],
  ];
  for (const [typed, title, date] of cases) {
    expect(parseQuickAdd(typed, new Date(WEDNESDAY)), typed).toMatchObject({ title, date });
  }
});

test("Polish dates are read as they are typed: without accents, cut short, with full stops", () => {
  const cases: [typed: string, title: string, date: string][] = [
    ["Dentysta w sr o 10", "Dentysta", "2026-12-30T10:00"],
    ["Dentysta w niedz. o 10", "Dentysta", "2026-12-27T10:00"],
    ["Dentysta sr. 9.30", "Dentysta", "2026-12-30T09:30"],
    ["Raport do piatku 10:00", "Raport", "2026-12-25T10:00"],
    ["Dentysta za 2 tyg. o 10", "Dentysta", "2027-01-07T10:00"],
    ["Dentysta za tyg. o 10", "Dentysta", "2026-12-31T10:00"],
    ["Dentysta za piec dni o 10", "Dentysta", "2026-12-29T10:00"],
    ["Dentysta w nast. tyg. o 10", "Dentysta", "2026-12-31T10:00"],
    ["Dentysta 15 sty. o 10", "Dentysta", "2027-01-15T10:00"],
    ["Dentysta 15-go o 10", "Dentysta", "2027-01-15T10:00"],
    ["Dentysta w piątek 8-go o 10", "Dentysta", "2027-01-08T10:00"],
    ["Dentysta czw. 31 o 10", "Dentysta", "2026-12-31T10:00"],
    ["Dentysta 15.01, 10:00", "Dentysta", "2027-01-15T10:00"],
    ["Dentysta 15.01 na 10:00", "Dentysta", "2027-01-15T10:00"],
    ["Dentysta 15.1 o 10", "Dentysta", "2027-01-15T10:00"],
    ["Dentysta o 10:00 dnia 15.01", "Dentysta", "2027-01-15T10:00"],
    ["Dentysta 15.01 g. 10", "Dentysta", "2027-01-15T10:00"],
    ["15.01 dentysta o 10", "dentysta", "2027-01-15T10:00"],
    ["Dentysta pt., 15.01", "Dentysta", "2027-01-15"],
    ["Dentysta 15.01 (pt) 10:00", "Dentysta", "2027-01-15T10:00"],
    ["Dentysta 7 stycznia (czwartek) o 17", "Dentysta", "2027-01-07T17:00"],
    ["Trening pt 18.05", "Trening", "2026-12-25T18:05"],
    ["Trening 18.10 w piątek", "Trening", "2026-12-25T18:10"],
    ["Rata 10.04.27", "Rata", "2027-04-10"],
    ["Rata 05.01.2027r. o 12", "Rata", "2027-01-05T12:00"],
    ["Rata do konca stycznia", "Rata", "2027-01-31"],
    ["Urlop 1-7.02", "Urlop", "2027-02-01"],
    ["Urlop 10.08 - 20.08", "Urlop", "2027-08-10"],
    ["Urlop od 1 do 7 lutego", "Urlop", "2027-02-01"],
    ["Impreza 14 lutego 20 osób", "Impreza 20 osób", "2027-02-14"],
    ["Impreza w sobotę 20 osób", "Impreza 20 osób", "2026-12-26"],
    ["Party february 14 20 people", "Party 20 people", "2027-02-14"],
    ["Warsztat 28.12 od 9 do 11", "Warsztat", "2026-12-28T09:00"],
    ["Warsztat 28.12 9-11", "Warsztat", "2026-12-28T09:00"],
    ["Warsztat 2 lutego 9-10", "Warsztat", "2027-02-02T09:00"],
    ["Spotkanie 12 marca 17.30", "Spotkanie", "2027-03-12T17:30"],
    ["Kolacja o 8 wieczorem w sobotę", "Kolacja", "2026-12-26T20:00"],
    ["Kolacja w sobotę wieczorem o 8", "Kolacja", "2026-12-26T20:00"],
    ["Spacer o 3 po poludniu", "Spacer", "2026-12-24T15:00"],
    ["Wdrożenie o 2 w nocy", "Wdrożenie", "2026-12-25T02:00"],
    ["Wdrożenie w sobotę o 11 w nocy", "Wdrożenie", "2026-12-26T23:00"],
    ["At 5 I call Tom", "I call Tom", "2026-12-24T17:00"],
    ["Dentysta 8.1. 9:00", "Dentysta", "2027-01-08T09:00"],
    ["Dentysta w piątek o 10,30", "Dentysta", "2026-12-25T10:30"],
    ["Podnieść cenę o 10,50 zł jutro", "Podnieść cenę o 10,50 zł", "2026-12-25"],
    ["Fix issue 12 tomorrow", "Fix issue 12", "2026-12-25"],
    ["Meet Tom at 12 tomorrow", "Meet Tom", "2026-12-25T12:00"],
    ["Release 3.12 on monday 10:00", "Release 3.12", "2026-12-28T10:00"],
    ["Kolacja na 19 jutro", "Kolacja", "2026-12-25T19:00"],
    ["Kolacja w sobotę na 19 u Ani", "Kolacja u Ani", "2026-12-26T19:00"],
    ["Raport do 12 w piątek", "Raport", "2026-12-25T12:00"],
    ["Raport do 12 pt", "Raport", "2026-12-25T12:00"],
    ["Odebrać paczkę po 16 jutro", "Odebrać paczkę", "2026-12-25T16:00"],
    ["Jutro na 18 kino z Anią", "kino z Anią", "2026-12-25T18:00"],
    ["Wyjazd jutro na 10 dni", "Wyjazd na 10 dni", "2026-12-25"],
    ["Jutro po 2 ciastka", "po 2 ciastka", "2026-12-25"],
    ["Jutro po 16 zadzwonić do Ani", "zadzwonić do Ani", "2026-12-25T16:00"],
    ["Oddać auto do godziny 16 jutro", "Oddać auto", "2026-12-25T16:00"],
    ["Kino w piątek o 17-tej", "Kino", "2026-12-25T17:00"],
    ["Kino na 17-tą w sobotę", "Kino", "2026-12-26T17:00"],
    ["Budzik jutro 7 rano", "Budzik", "2026-12-25T07:00"],
    ["Kolacja w sobotę wieczorem na 8", "Kolacja", "2026-12-26T20:00"],
    ["Dentysta 15.01 na 10", "Dentysta", "2027-01-15T10:00"],
    ["Dentysta o 8 w pon.", "Dentysta", "2026-12-28T08:00"],
    ["Fajerwerki 31 grudnia o 24", "Fajerwerki o 24", "2026-12-31"],
    ["Stolik na 4 w sobotę", "Stolik na 4", "2026-12-26"],
    ["Tort na sobotę na 12 osób", "Tort na 12 osób", "2026-12-26"],
    ["Urlop od jutra do 15", "Urlop do 15", "2026-12-25"],
  ];
  for (const [typed, title, date] of cases) {
    expect(parseQuickAdd(typed, new Date("2026-12-24T09:00")), typed).toMatchObject({ title, date });
  }
});

test("a title that only speaks of time stays whole", () => {
  const titles = [
    "Zrobić według planu",
    "Kupić 5 w Biedronce",
    "Podnieść ceny o 20%",
    "Obniżyć stawkę do 3.05 zł",
    "Plan the week",
    "Raise the timeout to 30 s",
    "Offsite - 2 days",
    "Review today's changes",
    "Notes from last friday",
    "Morning routine",
    "Set up 24/7 support",
    "Look at 3 offers",
    "Meet on the 2nd floor",
    "Raise the limit from 5 to 10 users",
    "Read https://example.com/2026/03/05/post",
    "Buy sun-dried tomatoes",
    "Prepare the March report",
    "Fix the today view",
    "Submit expenses for february",
    "Investigate the 3am failure",
    "Ask Tom if friday works",
    "Plan next week",
    "Enjoy the weekend",
    "PT appointment",
    "Faktura za luty",
    "Faktura 3/2026",
    "Faktura nr 12/03",
    "Zapłacić fakturę 3/12/2026",
    "Podpisać umowę 3/12/2026",
    "Set the font to 12 pt",
    "Ustawić czcionkę na 12 pt",
    "Zmienić cenę z 12.05 na 13",
    "Brać po 1 rano",
    "Wywóz śmieci w pierwszy poniedziałek kwietnia",
    "Odpisać na maila z piątku",
    "Zadzwonić między 10 a 12",
    "Faktura za miesiąc luty",
    "Zapłacić za godzinę parkowania",
    "Lunch menu for weekdays",
    "Move to version 24.04",
    "Read pages 10-12",
    "Clean the fridge every other friday",
    "Check backups on the first monday of april",
    "Umówić wizytę w połowie stycznia",
    "Artykuł o 10 błędach",
    "Raport cz. 2",
    'Watch "The Day After Tomorrow"',
    "Hire a Sr Developer",
    "Hire 2 Sr 3 devs",
    "Dostać same piątki",
    "Kup 5 x mleko",
    "Buy 5 lip balms",
    "Tomek na 10 sie spóźni",
    "Update Linux to 5.4.27",
    "Update Linux to 5.10.27",
    "Update Node to 20.11.15",
    "Odebrać paczkę, ul. 3 Maja 12",
    "Read pages 10–12",
  ];
  for (const title of titles) {
    expect(parseQuickAdd(title, new Date(WEDNESDAY))).toEqual({ ...NOTHING, title });
  }
  const dateless = parseQuickAdd("Buy sun cream", new Date(WEDNESDAY), undefined, ["date"]);
  expect(dateless).toEqual({ ...NOTHING, title: "Buy sun cream" });
});

test("of a pasted page the beginning is read", () => {
  const page = `today ${"call bob ".repeat(1500)}#work`;
  expect(parseQuickAdd(page, new Date(WEDNESDAY))).toMatchObject({ title: page.slice(6), labels: [] });
});

test("a date field reads days and times, from now on", () => {
  const thursday = "2026-03-05T14:00";
  const cases: [now: string, typed: string, read: string | null][] = [
    [thursday, "pojutrze", "2026-03-07 day"],
    [thursday, "o 15", "2026-03-05 15:00"],
    [thursday, "10:00", "2026-03-06 10:00"],
    [thursday, "next fri 9:30", "2026-03-13 09:30 day"],
    [thursday, "fri 9", "2026-03-06 09:00 day"],
    [thursday, "9 march", "2026-03-09 day"],
    [thursday, "9.03 10:00", "2026-03-09 10:00 day"],
    [thursday, "2 weeks", "2026-03-19 day"],
    [thursday, "day after tomorrow", "2026-03-07 day"],
    [thursday, "last friday", "2026-02-27 day"],
    [thursday, "this week", null],
    [thursday, "hello", null],
    // Today is still today after noon.
    [thursday, "5 March", "2026-03-05 day"],
    [thursday, "w czwartek", "2026-03-05 day"],
    [thursday, "next thursday", "2026-03-12 day"],
    [thursday, "thursday 10:00", "2026-03-12 10:00 day"],
    [thursday, "4 March", "2027-03-04 day"],
    ["2028-02-29T14:00", "29 lutego", "2028-02-29 day"],
    // Summer time begins on 29 March and ends on 25 October.
    ["2026-03-05T23:30", "in 24 days", "2026-03-29 day"],
    ["2026-10-20T00:10", "za 10 dni", "2026-10-30 day"],
    ["2026-03-28T22:00", "in 10 hours", "2026-03-29 09:00 day"],
  ];
  for (const [now, typed, read] of cases) {
    const found = parseWhen(typed, new Date(now));
    const parts = found && [found.day, found.time, found.dayGiven && "day"];
    expect(parts?.filter(Boolean).join(" ") ?? null, `${typed} at ${now}`).toBe(read);
  }
});

test("a date field reads every date that the planner writes", () => {
  const now = new Date(WEDNESDAY);
  const patterns = ["d MMM", "EEE, d MMM", "EEE d MMM, HH:mm", "EEEE d MMMM yyyy"];
  for (const days of Array(52).keys()) {
    const day = new Date(2026, 2, 5 + 7 * days + (days % 7), 14, 5);
    const written = patterns.flatMap((pattern) => [formatDate(day, pattern), formatDate(day, pattern, "pl")]);
    for (const text of written) expect(parseWhen(text, now)?.day, text).toBe(toDateStr(day));
  }
  expect(["Mon 9", "pon. 9", "Tue 10, 14:05"].map((text) => parseWhen(text, now))).toEqual([
    { day: "2026-03-09", time: null, dayGiven: true },
    { day: "2026-03-09", time: null, dayGiven: true },
    { day: "2026-03-10", time: "14:05", dayGiven: true },
  ]);
});
