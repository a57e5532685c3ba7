import { afterAll, afterEach } from "vitest";
import { closePages, stopApps } from "./app.ts";

afterEach(closePages);
afterAll(stopApps);
