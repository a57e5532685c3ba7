type Given = string | number | readonly unknown[];

/**
 * Gives the last answer again while all that it was worked out from is the same. Records are replaced when they
 * change, so a list is compared by which records it holds: for ten thousand that takes some microseconds.
 */
export function lastAnswer<Answer>(): (from: readonly Given[], work: () => Answer) => Answer {
  let last: { from: readonly Given[]; answer: Answer } | null = null;
  return (from, work) => {
    if (!last || !from.every((given, place) => isSame(given, last!.from[place]!))) {
      // The caller may go on changing its lists.
      last = { answer: work(), from: from.map((given) => (isList(given) ? [...given] : given)) };
    }
    return last.answer;
  };
}

const isList = (given: Given): given is readonly unknown[] => Array.isArray(given);

function isSame(one: Given, other: Given): boolean {
  if (!isList(one) || !isList(other)) return one === other;
  if (one.length !== other.length) return false;
  for (let place = 0; place < one.length; place++) if (one[place] !== other[place]) return false;
  return true;
}
