import { isOfDeleted } from "../../device/failures.ts";
import { store } from "../../store/facade.ts";

type Places = { areaId?: string | null; projectId?: string | null; relatedProjectId?: string | null };

/**
 * Creates a task or an activity. Where an agent has just deleted its area or project, it is created without: that is
 * also what becomes of the tasks that were there.
 */
export async function createInPlace<Input extends Places, Created>(
  input: Input,
  create: (input: Input) => Promise<Created>,
): Promise<Created> {
  try {
    return await create(input);
  } catch (failure) {
    if (!isOfDeleted(failure)) throw failure;
  }
  const ids = new Set<unknown>();
  for (const record of [...(await store.listAreas()), ...(await store.listProjects())]) ids.add(record.id);
  const gone = (["areaId", "projectId", "relatedProjectId"] as const).filter(
    (field) => !ids.has(input[field]),
  );
  return create({ ...input, ...Object.fromEntries(gone.map((field) => [field, null])) });
}
