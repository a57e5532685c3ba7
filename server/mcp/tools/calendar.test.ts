/*
 * Drives the calendar, agenda, rescheduling and settings tools by name, the way an agent does, and
 * compares their text answers. startDay opens each test and hands back call for an answer and
 * expectRefusals for calls that must fail with a given message. Relative days in the input count
 * from Thursday 2026-03-05, and ids such as event 1 or INB-1 follow the order of creation within a
 * test. Later calls build on what earlier ones stored, so the steps inside a test can't be
 * reordered. The store is used directly only for setup and checks that the tests don't make
 * through a tool.
 */
import { expect, test } from "vitest";
import { store } from "../../store/facade.ts";
import { startDay } from "../agent.testing.ts";

test("events are made, moved and listed on their days", async () => {
  const { call, expectRefusals } = await startDay();
  expect(
    await call("create_event", { title: "Gym", start: "friday 18:00", area: "health", weekly: true }),
  ).toBe("Created Event 1 · Gym · 2026-03-06 (Fri) 18:00–19:00 · Health · weekly on Fridays.");
  // Becomes event 2. It lies close to midnight on purpose: the refused shift of -30 minutes below
  // would take 00:15 back to 23:45 on the day before.
  await call("create_event", { title: "Call", start: "2026-03-05T00:15", end: "0:45", area: "no area" });
  // None of these may change anything, as the updates below go on from the events as created. The
  // last range runs 94 days, just past three months.
  await expectRefusals([
    ["create_event", { title: "", start: "friday 18:00" }, "An event needs a title."],
    ["update_event", { event: 9, title: "New" }, "No event 9. list_events shows event ids."],
    [
      "update_event",
      { event: 2, shift_days: 1, shift_minutes: 5 },
      "Use only one of start, move_to_date, shift_days and shift_minutes.",
    ],
    [
      "update_event",
      { event: 2, shift_minutes: -30 },
      "That would move the event into another day. Use shift_days or move_to_date for that.",
    ],
    ["list_events", { from: "friday", to: "today" }, "to is before from."],
    ["list_events", { from: "2026-01-01", to: "2026-04-04" }, "Ask for at most three months at a time."],
  ]);
  // The weekday of a weekly event follows its date, so one day on from Friday makes it repeat on
  // Saturdays. A null area takes the event out of Health, which is why Health is gone from the
  // answer.
  expect(await call("update_event", { event: 1, shift_days: 1, area: null })).toBe(
    "Updated Event 1 · Gym · 2026-03-07 (Sat) 18:00–19:00 · weekly on Saturdays.",
  );
  // With only a new start the length stays: 00:15–00:45 was 30 minutes, so 9:00 gives 09:00–09:30.
  expect(await call("update_event", { event: 2, start: "today 9:00", weekly: true })).toContain(
    "09:00–09:30 · weekly on Thursdays",
  );
  // A time without a day keeps the event's own day, here Saturday the 7th and not today.
  expect(await call("update_event", { event: 1, start: "17:00" })).toContain("2026-03-07 (Sat) 17:00–18:00");
  await call("update_event", { event: 1, start: "18:00", end: "" });
  // Without from the list begins today, and to is included. Each weekly event appears once per
  // occurrence, hence two Thursdays and two Saturdays from just two stored events.
  expect(await call("list_events", { to: "2026-03-14", area: "none" })).toBe(`\
Thu 2026-03-05:
- 09:00–09:30 Call · weekly [event 2]

Sat 2026-03-07:
- 18:00–19:00 Gym · weekly [event 1]

Thu 2026-03-12:
- 09:00–09:30 Call · weekly [event 2]

Sat 2026-03-14:
- 18:00–19:00 Gym · weekly [event 1]`);
  expect(await call("delete_event", { event: 1 })).toBe(
    "Deleted Event 1 · Gym · 2026-03-07 (Sat) 18:00–19:00 · weekly on Saturdays.",
  );
  // The range includes Saturday the 7th, where Gym would still show if deleting had left the
  // repetition in place. Call repeats on Thursdays and stays outside it.
  expect(await call("list_events", { from: "2026-03-06", to: "2026-03-07" })).toBe(
    "No events from 2026-03-06 (Fri) to 2026-03-07 (Sat).",
  );
});

test("an event past midnight, which only the user can enter, can be renamed and moved to another day", async () => {
  const { call } = await startDay();
  // Goes through the store because the event ends on the day after its start.
  await store.createEvent({ title: "Party", start: "2026-03-06T20:00", end: "2026-03-07T02:00" });
  await call("update_event", { event: 1, title: "Big party" });
  // Both ends move by the same seven days, so the end stays on the day after the start: the 6th
  // and 7th become the 13th and 14th.
  await call("update_event", { event: 1, move_to_date: "2026-03-13" });
  expect(await store.getEvent(1)).toMatchObject({
    title: "Big party",
    start: "2026-03-13T20:00",
    end: "2026-03-14T02:00",
  });
});

test("the overview and the agenda show the plan as it stands", async () => {
  const { call, expectRefusals } = await startDay();
  await call("create_project", { name: "Shop", area: "dev" });
  await call("create_task", { title: "Pay", due: "yesterday", estimate_minutes: 30 });
  await call("create_task", {
    title: "Ship",
    project: "shop",
    due: "today 17:00",
    planned: "today",
    priority: "urgent",
  });
  // 1440 minutes are 24 hours, more than the agenda below has room for, so part of the task must
  // turn up as not fitting.
  await call("create_task", { title: "Order", area: "work", planned: "today", estimate_minutes: 1440 });
  await call("create_event", { title: "Standup", start: "today 11:00", duration_minutes: 15 });
  await call("update_preferences", { add: [{ topic: "Focus", text: "No calls before noon" }] });
  const reviewed = (await store.getTask("DEV-1"))!.id;
  // A finished session puts DEV-1 under the sessions to review in the overview and gives the
  // agenda a review block ahead of the other work.
  const { id } = await store.createSession({ taskId: reviewed, agent: "claude", status: "finished" });

  // DEV-1 is both due and planned today but stands only under Due today. Pay has no area, so it
  // counts for the inbox and for none of the areas.
  expect(await call("get_overview")).toBe(`\
Now: Thursday 2026-03-05 10:00, week 10

The user's preferences, for planning and creating tasks (with ids in get_preferences):
Focus:
- No calls before noon

Areas:
- Work (id work, key WRK, Blue) · 1 open task · 0 projects
- Personal (id personal, key PER, Green) · 0 open tasks · 0 projects
- Health (id health, key HLT, Rose) · 0 open tasks · 0 projects
- Learning (id learning, key LRN, Violet) · 0 open tasks · 0 projects
- Dev (id dev, key DEV, Teal) · 1 open task · 1 project

Projects:
- Shop (id shop) · Dev · 1 open of 1 · 0% done

Inbox: 1 open task without an area

Overdue:
- INB-1 · Todo · Pay · Inbox · due 2026-03-04 (Wed)

Due today:
- DEV-1 · Todo · Urgent · Ship · Shop · due 2026-03-05 17:00 (Thu) · planned 2026-03-05 (Thu)

Planned for today:
- WRK-1 · Todo · Order · Work · planned 2026-03-05 (Thu)

Calendar today:
- 11:00–11:15 Standup [event 1]

Sessions waiting for the user's review:
- DEV-1 · session ${id} · finished

Sessions running:
- none`);

  // Today's free time is 10:00–10:50, 11:25–12:30 and 13:30–17:00, as ten minutes stay clear on
  // either side of Standup: 50 + 65 + 210 minutes make 5h 25m. The blocks take 45 + 30 + 60 + 120
  // minutes, or 4h 15m. Order gets 2h today and 4h on Friday, which leaves 18h of its 24h.
  expect(await call("get_agenda", { to: "saturday" })).toBe(`\
Now: Thursday 2026-03-05 10:00, week 10

Thu 2026-03-05 (today)
Calendar:
- 11:00–11:15 Standup [event 1]
Focus blocks (auto-planned):
- 10:00–10:45 Review DEV-1 (an agent finished it)
- 11:25–11:55 INB-1 Pay
- 13:30–14:30 DEV-1 Ship
- 14:40–16:40 WRK-1 Order
Due:
- DEV-1 · Todo · Urgent · Ship · Shop · due 2026-03-05 17:00 (Thu) · planned 2026-03-05 (Thu)
Planned:
- WRK-1 · Todo · Order · Work · planned 2026-03-05 (Thu)
Free focus time left: 5h 25m · planned: 4h 15m

Fri 2026-03-06
Focus blocks (auto-planned):
- 09:00–11:00 WRK-1 Order
- 13:30–15:30 WRK-1 Order
Free focus time: 7h · planned: 4h

Sat 2026-03-07 · day off
Nothing scheduled.

Overdue:
- INB-1 · Todo · Pay · Inbox · due 2026-03-04 (Wed)

Didn't fit into free focus time:
- WRK-1 Order · 18h left

Focus blocks are suggestions: open tasks without an agent that have a due date, a planned day or urgent/high priority fill free time within work hours 09:00–17:00 (break 12:30–13:30), most urgent first. Change them by changing the tasks' planned days, due dates, priorities (Urgent first) or estimates.`);
  // Days gone by get no focus blocks and no free time. Pay stands under its due day, and no
  // separate overdue list follows.
  expect(await call("get_agenda", { from: "2026-03-03", to: "yesterday" })).toMatch(
    /^Now: .*\n\nTue 2026-03-03\nNothing scheduled\.\n\nWed 2026-03-04\nDue:\n- INB-1 .*\n\nFocus blocks are suggestions/,
  );

  // The line break in the title has to come out as a space, or it would split the task's line in
  // the agenda.
  await call("create_task", { title: "Far\noff", planned: "2027-09-01", estimate_minutes: 60 });
  expect(await call("get_agenda", { from: "2027-09-01" })).toContain(
    "auto-planned):\n- 09:00–10:00 INB-2 Far off\nPlanned:\n- INB-2 · Todo · Far off · Inbox",
  );
  expect(await call("get_agenda")).not.toContain("INB-2");
  // With from left at today, the 19th makes 15 days counting both ends, one too many.
  await expectRefusals([
    ["get_agenda", { to: "2026-03-19" }, "Ask for at most 14 days at a time."],
    ["get_agenda", { to: "yesterday" }, "to is before from."],
    ["reschedule_day", { from: "today", to: "2026-03-05" }, "from and to are the same day."],
  ]);
});

test("a day's plans move to another day, what repeats stays", async () => {
  const { call } = await startDay();
  await call("create_task", { title: "Ship", planned: "today 9:00", due: "today 17:00" });
  await call("create_event", { title: "Lunch", start: "today 12:00" });
  await call("create_event", { title: "Standup", start: "today 9:00", weekly: true });
  const day = { from: "today", to: "tomorrow" };
  // Lunch keeps its time on the new day. Moving Standup would shift the whole weekly series, so it
  // is only reported.
  expect(await call("reschedule_day", { ...day, include: "events" })).toBe(`\
From 2026-03-05 (Thu) to 2026-03-06 (Fri):
Moved Event 1 · Lunch · 2026-03-06 (Fri) 12:00–13:00
Left in place (weekly): Standup 09:00`);
  // One line per change, each showing the task as it stood right then: the first still has the old
  // deadline, so the planned day is moved before the due day. Both keep their times.
  expect(await call("reschedule_day", { ...day, include: "tasks", move_deadlines: true })).toBe(`\
From 2026-03-05 (Thu) to 2026-03-06 (Fri):
Planned 2026-03-06: INB-1 · Todo · Ship · Inbox · due 2026-03-05 17:00 (Thu) · planned 2026-03-06 09:00 (Fri)
Due 2026-03-06: INB-1 · Todo · Ship · Inbox · due 2026-03-06 17:00 (Fri) · planned 2026-03-06 09:00 (Fri)`);
  // The task has left today, and the weekly Standup still there doesn't count when only tasks are
  // included.
  expect(await call("reschedule_day", { ...day, include: "tasks" })).toBe(
    "Nothing to move on 2026-03-05 (Thu).",
  );
});

test("work hours are checked as a whole before any is stored", async () => {
  const { call, expectRefusals } = await startDay();
  // Day names work short or long and in either case, duplicates collapse, and the answer follows
  // the order of the week. Settings that aren't passed keep their values, such as the 09:00 start.
  expect(await call("update_settings", { work_end: "16:30", work_days: ["Friday", "mon", "Monday"] })).toBe(
    "Work hours 09:00–16:30, break 12:30–13:30, work days mon, fri.",
  );
  // A single value is checked against the stored ones: an end of 08:00 fails against the 09:00
  // start, and a break from 14:00 against its 13:30 end.
  await expectRefusals([
    ["update_settings", { work_end: "08:00" }, "Work has to start before it ends."],
    ["update_settings", { break_start: "14:00" }, "The break has to start before it ends."],
    ["update_settings", { work_start: "8.00" }, "work_start needs a time like 09:00."],
    [
      "update_settings",
      { work_days: ["mon-fri"] },
      'Unknown day "mon-fri". Use mon, tue, wed, thu, fri, sat or sun.',
    ],
    ["update_settings", { work_days: ["mo"] }, 'Unknown day "mo". Use mon, tue, wed, thu, fri, sat or sun.'],
  ]);
  // Still the values of the one accepted call, so the refused ones left nothing behind.
  expect(await call("get_settings")).toMatch(
    /^Work hours: 09:00–16:30 · Break: 12:30–13:30\nWork days: mon, fri\n/,
  );
});
