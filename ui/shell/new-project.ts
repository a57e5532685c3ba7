import { useRouter } from "next/navigation";
import { useCallback } from "react";
import { actions } from "../actions.ts";
import { useAction } from "./action.ts";

/** Makes a project in an area and opens its page, unless the user has gone on elsewhere. */
export function useNewProject() {
  const router = useRouter();
  const { run } = useAction();
  return useCallback(
    (name: string, areaId: string, opens: boolean) =>
      run(async () => {
        const answer = await actions.createProjectAction({ name, areaId });
        if (opens && answer.ok && answer.id) router.push(`/project/${answer.id}`);
        return answer;
      }),
    [router, run],
  );
}
