/*
 * Settings are stored on every member's computer and in a row of the backend. Each named entry (a property, a player on a
 * list, a task) is compared separately, so that members can change different entries at the same time.
 */

/** The entries of one side by name. Equal texts mean equal values. */
export type SettingValues = ReadonlyMap<string, string>;

export const NO_VALUES: SettingValues = new Map();

/**
 * Decides which side has changed a value since both last had the same one (`agreed`), without comparing times. If both
 * sides changed, the row wins, because other members may have it already.
 */
export function syncActionFor(
  agreed: string | undefined,
  local: string | undefined,
  row: string | undefined,
): 'nothing' | 'push' | 'apply' {
  if (local === row) return 'nothing';
  return row === agreed ? 'push' : 'apply';
}

interface SyncActions {
  /** Names of entries to copy from this computer to the row. */
  readonly push: ReadonlySet<string>;
  /** Names of entries to copy from the row to this computer. */
  readonly apply: ReadonlySet<string>;
}

export function compare(agreed: SettingValues, local: SettingValues, row: SettingValues): SyncActions {
  const push = new Set<string>();
  const apply = new Set<string>();
  for (const name of new Set([...local.keys(), ...row.keys()])) {
    const action = syncActionFor(agreed.get(name), local.get(name), row.get(name));
    if (action === 'push') push.add(name);
    if (action === 'apply') apply.add(name);
  }
  return { push, apply };
}

/** The values that both sides have in common now. For differing entries, the last common value stays. */
export function agreedValues(agreed: SettingValues, local: SettingValues, row: SettingValues): SettingValues {
  const names = new Set([...agreed.keys(), ...local.keys(), ...row.keys()]);
  const entries = [...names].flatMap((name): readonly (readonly [string, string])[] => {
    const value = local.get(name) === row.get(name) ? local.get(name) : agreed.get(name);
    return value === undefined ? [] : [[name, value]];
  });
  return new Map(entries);
}
