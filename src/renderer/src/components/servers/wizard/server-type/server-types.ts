import { SERVER_KINDS } from '#shared/rules/server-kinds';
import type { WizardServerType } from '#shared/types/wizard-config';

export const PERFORMANCE_LABELS = ['Low', 'Moderate', 'Good', 'High', 'Excellent'] as const;

interface ServerTypeEntry {
  readonly id: WizardServerType;
  /** From 1 to 5, as in the labels. */
  readonly performance: 1 | 2 | 3 | 4 | 5;
}

/** In the order of the cards. `SERVER_KINDS` contains the other differences between the types. */
export const SERVER_TYPES: readonly ServerTypeEntry[] = [
  { id: 'paper', performance: 5 },
  { id: 'vanilla', performance: 3 },
  { id: 'modpack', performance: 3 },
  { id: 'fabric', performance: 3 },
  { id: 'neoforge', performance: 3 },
  { id: 'forge', performance: 2 },
  { id: 'quilt', performance: 3 },
  { id: 'bedrock', performance: 4 },
];

/** The kind of content that the server type supports. */
export const contentKindOf = (type: WizardServerType) =>
  type === 'modpack' ? 'mods' : SERVER_KINDS[type].content;

/** The next type that can be chosen. After the last one, it starts again with the first. */
export function adjacentType(
  current: WizardServerType,
  distance: 1 | -1,
  canChoose: (type: WizardServerType) => boolean,
): WizardServerType {
  const ids = SERVER_TYPES.map(({ id }) => id);
  const from = ids.indexOf(current);
  for (let steps = 1; steps < ids.length; steps++) {
    const id = ids[(from + distance * steps + ids.length * steps) % ids.length];
    if (id && canChoose(id)) return id;
  }
  return current;
}
