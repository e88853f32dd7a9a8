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

/** Sorts the fields of objects, because Postgres and JSON files may order them differently. */
export const toComparableText = (value: unknown): string =>
  JSON.stringify(value, (_key, part) =>
    typeof part === 'object' && part !== null && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([one], [other]) => (one < other ? -1 : 1)))
      : part,
  ) ?? '';

/** Names the project of a mod or plugin in a server record. Own files have none. */
function projectOf(entry: object): string {
  const { type, source, pluginSource, projectId, id, fileName } = entry as Readonly<Record<string, unknown>>;
  return [type, source ?? pluginSource, projectId || id || fileName].join();
}

/** Merges lists of mods or plugins, so that members can add different projects at the same time. */
export function mergeContent<Entry extends object>(
  agreed: readonly Entry[],
  local: readonly Entry[],
  row: readonly Entry[],
): readonly Entry[] {
  if (toComparableText(row) === toComparableText(agreed)) return local;
  const valuesOf = (list: readonly Entry[]): SettingValues =>
    new Map(list.map((entry) => [projectOf(entry), toComparableText(entry)]));
  const rowValues = valuesOf(row);
  const { push } = compare(valuesOf(agreed), valuesOf(local), rowValues);
  const own = new Map(local.map((entry) => [projectOf(entry), entry]));
  const kept = row.map((entry) => (push.has(projectOf(entry)) ? own.get(projectOf(entry)) : entry));
  const added = [...push].flatMap((project) => (rowValues.has(project) ? [] : own.get(project)));
  return [...kept, ...added].filter((entry) => entry !== undefined);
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
