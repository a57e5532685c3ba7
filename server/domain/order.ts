/**
 * The rows in a new order: the ones named first, as named, then the others as they stood. Unknown and repeated
 * ids don't count, so an order made on an older page still fits.
 */
export function orderByIds<Id, Row extends { id: Id }>(rows: readonly Row[], ids: readonly Id[]): Row[] {
  const left = new Map(rows.map((row) => [row.id, row]));
  const named = ids.flatMap((id) => {
    const row = left.get(id);
    left.delete(id);
    return row ? [row] : [];
  });
  return [...named, ...left.values()];
}
