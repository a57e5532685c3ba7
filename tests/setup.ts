/*
 * Skips tests where agents are missing, and closes pages and apps afterwards.
 */
import { afterAll, afterEach, beforeEach } from "vitest";
import { closePages, missesAgents, stopApps } from "./app.ts";

beforeEach(({ skip }) => skip(missesAgents(), "Windows would start the real agents"));
afterEach(closePages);
afterAll(stopApps);
