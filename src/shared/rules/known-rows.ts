/*
 * Sending long texts from the host to the page is slow. Of a state with lists of hundreds of rows, only new rows are
 * sent; a number refers to the row at that index of the previous list.
 */

/** Rows in its lists are never changed in place. */
export type State = Readonly<Record<string, unknown>>;

const eachList = (
  state: State,
  last: State,
  change: (list: unknown[], last: unknown[]) => unknown[],
): State =>
  Object.fromEntries(
    Object.entries(state).map(([name, value]) => {
      const before = last[name];
      return [name, Array.isArray(value) ? change(value, Array.isArray(before) ? before : []) : value];
    }),
  );

export const withoutKnownRows = (state: State, last: State): State =>
  eachList(state, last, (list, before) => {
    const places = new Map(before.map((row, place) => [row, place]));
    return list.map((row) => places.get(row) ?? row);
  });

export const withKnownRows = (state: State, last: State): State =>
  eachList(state, last, (list, before) => list.map((row) => (typeof row === 'number' ? before[row] : row)));
