import type { Measurements } from "../bench.ts";

const measurements: Measurements = async (app) => {
  const agent = await app.connectAgent();
  const least = () => agent.ping();
  const call = (name: string, given: Record<string, unknown> = {}) => ({
    name: `Agent: ${name}`,
    run: () => agent.callTool({ name, arguments: given }),
    least,
  });
  return [
    call("get_settings"),
    call("list_areas"),
    call("get_overview"),
    call("get_agenda", { to: "in 6 days" }),
    call("list_tasks", { search: "the plan" }),
    call("get_task", { task: "WRK-5000" }),
    call("create_task", { title: "Task", area: "work" }),
  ];
};

export default measurements;
