/*
 * The way from the host to the page is slow for long texts. Of a state with lists of hundreds of rows only those travel
 * that the page does not have yet; a number stands for the row that had this place in the list before.
 */

/** Whatever it holds in lists is never changed in place. */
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
