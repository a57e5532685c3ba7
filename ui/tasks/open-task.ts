import { useState } from "react";

/**
 * The open task as its page lists it. A task that leaves the page stays open as it was last, until the user closes
 * it or opens another.
 */
export function useOpenTask<Listed extends { key: string }>(key: string | null, listed: Listed | undefined) {
  const [last, setLast] = useState(listed);
  if (listed && listed !== last) setLast(listed);
  const task = listed ?? (last?.key === key ? last : undefined);
  return task && { task, unlisted: !listed };
}
