/** Somebody else has changed a record since it was read: whoever wants to write over it reads it again. */
export class Outdated extends Error {
  override name = "Outdated";
  constructor() {
    super("Somebody else has just changed this. Try again.");
  }
}

/** The plan's file is gone, or another lies in its place. */
export class PlanFileLost extends Error {
  override name = "PlanFileLost";
}

/** What names records of the plan before names nothing in this one, or others. */
export const PLAN_REPLACED = "Your plan was replaced meanwhile. Nothing was changed in the new one.";

/** In how many turns of reading and writing others may be quicker. */
const MOST_TURNS = 5;

/** Does again what reads records and then writes over them, while others come in between. */
export async function untilCurrent<Result>(work: () => Promise<Result>): Promise<Result> {
  for (let turn = 1; ; turn++) {
    try {
      return await work();
    } catch (failure) {
      // By its name: the framework loads this module more than once.
      if ((failure as Error).name !== "Outdated" || turn === MOST_TURNS) throw failure;
    }
  }
}
