import { AsyncLocalStorage } from "node:async_hooks";
import { processWide } from "../process/process-wide.ts";

/** The client for the account's rows is one for the whole process: it has to find the agent from wherever it was made. */
const tokens = processWide("agent-token", () => new AsyncLocalStorage<string>());

/** Does the work, and all that it waits for, with the rights of the agent that signed in to the hosted service. */
export const runAsAgent = <T>(token: string, work: () => T): T => tokens.run(token, work);

/** The access token of the agent that is being answered; undefined for a person. */
export const agentToken = () => tokens.getStore();
