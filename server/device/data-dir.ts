import { dirname, join } from "node:path";

/** The folder that holds everything this server keeps: that of its database, else `data` in the working folder. */
export function dataDir(): string {
  const database = process.env.OMBRISK_DB;
  return database ? dirname(database) : join(process.cwd(), "data");
}
