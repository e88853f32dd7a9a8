/*
 * Settings live on every member's computer and in a row of the backend. Whatever has a name of its own (a property, a
 * player on a list, a task) is decided alone, so that members who change different things at the same time all keep
 * what they did.
 */

/** What one side says of each thing. Equal texts mean the same. */
export type Said = ReadonlyMap<string, string>;

export const NOTHING_SAID: Said = new Map();

/**
 * Who has changed something since both sides last agreed on it. No clock is asked. Where both have, the row counts: the
 * backend has taken that change already.
 */
export function deedFor(
  agreed: string | undefined,
  local: string | undefined,
  row: string | undefined,
): 'nothing' | 'push' | 'apply' {
  if (local === row) return 'nothing';
  return row === agreed ? 'push' : 'apply';
}

interface Deeds {
  /** What the row is to take over from this computer. */
  readonly push: ReadonlySet<string>;
  /** What this computer is to take over from the row. */
  readonly apply: ReadonlySet<string>;
}

export function compare(agreed: Said, local: Said, row: Said): Deeds {
  const push = new Set<string>();
  const apply = new Set<string>();
  for (const name of new Set([...local.keys(), ...row.keys()])) {
    const deed = deedFor(agreed.get(name), local.get(name), row.get(name));
    if (deed === 'push') push.add(name);
    if (deed === 'apply') apply.add(name);
  }
  return { push, apply };
}

/** What both sides have agreed on by now. Of what they do not, the last agreement still counts. */
export function agreement(agreed: Said, local: Said, row: Said): Said {
  const names = new Set([...agreed.keys(), ...local.keys(), ...row.keys()]);
  const entries = [...names].flatMap((name): readonly (readonly [string, string])[] => {
    const said = local.get(name) === row.get(name) ? local.get(name) : agreed.get(name);
    return said === undefined ? [] : [[name, said]];
  });
  return new Map(entries);
}
