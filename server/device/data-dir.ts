import { dirname, join, resolve } from "node:path";

/** The folder that holds everything this server keeps: that of its database, else `data` in the working folder. */
export function dataDir(): string {
  const database = process.env.OMBRISK_DB;
  return database ? dirname(resolve(database)) : join(process.cwd(), "data");
}

/** The folder of those that tasks without one work in. */
export const workspacesDir = () => join(dataDir(), "workspaces");
