import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { exists, isWithin } from '#node/paths';
import { replaceFile } from '#node/safe-file';
import { levelNameOf, type ParsedServerProperties } from '#shared/rules/server-properties';

/** The folder of the server's world; undefined if the name, which is untrusted input, leads outside `worlds`. */
export function worldFolderIn(worlds: string, properties: ParsedServerProperties): string | undefined {
  const world = join(worlds, levelNameOf(properties));
  return world !== worlds && isWithin(world, worlds) ? world : undefined;
}

/** Values of game rules by their names in `server.properties`. */
export type GameRules = Readonly<Record<string, string>>;

export const GAME_RULES: readonly string[] = ['pvp', 'enable-command-block'];

/** Lies in the world, because backups and copies of the world contain its game rules too. */
const notePathIn = (world: string) => join(world, '.vezorivarive-game-rules.json');

/** The rules that have changed in `server.properties` since the world got them. The world's own values hold for the others. */
export async function changedGameRules(
  world: string,
  { properties }: ParsedServerProperties,
): Promise<GameRules> {
  const applied = await readAppliedRules(world);
  const rules = GAME_RULES.map((key) => [key, String(properties[key] ?? '')] as const);
  return Object.fromEntries(
    rules.filter(([key, value]) => /^(?:true|false)$/.test(value) && value !== applied[key]),
  );
}

async function readAppliedRules(world: string): Promise<GameRules> {
  try {
    return { ...JSON.parse(await readFile(notePathIn(world), 'utf8')) };
  } catch {
    return {}; // the world has not got any yet
  }
}

export async function saveAppliedRules(world: string, rules: GameRules): Promise<void> {
  if (Object.keys(rules).length === 0 || !(await exists(world))) return;
  await replaceFile(notePathIn(world), JSON.stringify({ ...(await readAppliedRules(world)), ...rules }));
}
