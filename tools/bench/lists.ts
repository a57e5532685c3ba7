import type { Measurements } from "../bench.ts";

const measurements: Measurements = (app) => {
  const page = (path: string) => async () => (await app.request(path)).text();
  const empty = page("/inbox");
  return [
    { name: "Today", run: page("/today"), least: empty },
    { name: "a week", run: page("/calendar/week"), least: empty },
    { name: "a month", run: page("/calendar"), least: empty },
    { name: "the next two weeks", run: page("/upcoming"), least: empty },
    { name: "the timeline", run: page("/timeline"), least: empty },
    { name: "the roadmap", run: page("/roadmap"), least: empty },
    { name: "an area with 2,000 tasks", run: page("/area/work"), least: empty },
  ];
};

export default measurements;
