/*
 * Checks the rules for the wizard's default versions against small invented lists, without a host
 * or a store. Most cases build a config with start, let settled apply the proposed changes until
 * none is left, and compare the result. The remaining cases ask directly whether there is a
 * problem, whether a server can be created and whether cross-play is offered.
 */
import { expect, test } from 'vitest';
import { changeWizardConfig, getInitialServerConfig, hasAllVersions } from '#shared/rules/wizard-config';
import type { ServerType } from '#shared/types/server-record';
import type { WizardConfig, WizardConfigChange } from '#shared/types/wizard-config';
import { chooseDefaults, choosingGame, hasServerFor, offersGeyser, problemIn } from './choose-defaults';
import { VERSION_SOURCES } from './sources';
import type { VersionLists } from './useVersionLists';

/**
 * Sorted from new to old, with an unstable version on top. The default therefore has to skip the
 * first entry to reach 1.21.4.
 */
const GAMES = ['26.1-snapshot-1', '1.21.4', '1.21.1', '1.20.6'].map((version) => ({
  version,
  stable: !version.includes('-'),
}));

/** Every program has one unstable version above two stable ones. */
const listsOf = (type: ServerType, games = GAMES): VersionLists => ({
  games: { entries: games },
  programs: (VERSION_SOURCES[type]?.programs ?? []).map((program) => ({
    ...program,
    list: {
      entries: [3, 2, 1].map((value) => ({ value, label: String(value), stable: value < 3 })),
    },
  })),
});
/**
 * An empty list is an answer, namely that nothing exists for this version. A list without entries
 * would mean that it is still loading.
 */
const withoutPrograms = ({ games, programs }: VersionLists): VersionLists => ({
  games,
  programs: programs.map((program) => ({ ...program, list: { entries: [] } })),
});
const anything = () => true;

/** The configuration after all open choices were made. */
function settled(config: WizardConfig, lists: VersionLists, allows: (version: string) => boolean = anything) {
  let now = config;
  // Each change is applied before the next call, so a later choice can build on an earlier one. If
  // two choices kept undoing each other, the loop would end with the error below instead of
  // running forever.
  for (let round = 0; round < 5; round += 1) {
    const change = chooseDefaults(now, lists, allows);
    // Returns the very object it was given if no change was proposed, which a test below relies
    // on.
    if (!change) return now;
    now = changeWizardConfig(now, change);
  }
  throw new Error('The choices never settle');
}
const start = (type: ServerType, choices: WizardConfigChange = {}): WizardConfig => ({
  ...getInitialServerConfig(),
  serverType: type,
  javaPath: 'jdk-21',
  ...choices,
});

test.each(['vanilla', 'paper', 'fabric', 'quilt', 'forge', 'neoforge'] as const)(
  'a %s server gets defaults for all choices',
  (type) => {
    const config = settled(start(type), listsOf(type));
    expect(config.selectedMinecraftVersion).toBe('1.21.4');
    expect(hasAllVersions(config)).toBe(true);
    const [first] = listsOf(type).programs;
    // The values are 3, 2 and 1, and only those below 3 are stable, so the expected default is 2
    // and not the topmost entry. The condition covers types without a program.
    if (first) expect(config[first.field]).toBe(2);
  },
);

// Each row has a name, the version at the start, the filter and the expected version. "1.21"
// becomes 1.21.4 because that entry is above 1.21.1. "1.21.2" is not replaced by a neighbour, so
// that it can be reported as missing.
test.each<[string, string | undefined, (version: string) => boolean, string | undefined]>([
  ['a snapshot that the user chose stays', '26.1-snapshot-1', anything, '26.1-snapshot-1'],
  ['"1.21" from a world becomes the newest version of that line', '1.21', anything, '1.21.4'],
  ['a version that is not in the list stays', '1.21.2', anything, '1.21.2'],
  ['mods that need an older version get it', '1.21.4', (version) => version.startsWith('1.20'), '1.20.6'],
  ['without a version that all mods support, none is chosen', undefined, () => false, undefined],
])('%s', (_case, selectedMinecraftVersion, allows, version) => {
  const config = settled(start('vanilla', { selectedMinecraftVersion }), listsOf('vanilla'), allows);
  expect(config.selectedMinecraftVersion).toBe(version);
});

test('the choices of the user stay while they fit the version', () => {
  // The default would be 2, so finding 1 afterwards proves that the user's choice was kept. The
  // cast gets the number from the shared lists past the type of the field.
  const fabric = settled(start('fabric', { selectedFabricLoaderVersion: 1 as never }), listsOf('fabric'));
  // choosingGame returns only the fields that change, so the result is laid over the old config.
  const moved = { ...fabric, ...choosingGame(fabric, '1.20.6', listsOf('fabric').programs) };
  expect(moved).toMatchObject({ selectedMinecraftVersion: '1.20.6', selectedFabricLoaderVersion: 1 });

  const paper = settled(
    start('paper', { selectedMinecraftVersion: '1.21.4', selectedPaperBuild: 1 }),
    listsOf('paper'),
  );
  expect(paper.selectedPaperBuild).toBe(1);
  const older = { ...paper, ...choosingGame(paper, '1.20.6', listsOf('paper').programs) };
  // No build is known until the builds of the other version have loaded.
  expect(hasAllVersions(older)).toBe(false);
});

test('choices stay while the lists cannot be loaded, and the reason is known', () => {
  const lists: VersionLists = { games: { problem: 'offline' }, programs: [] };
  const config = start('vanilla', { selectedMinecraftVersion: '1.20.6' });
  // Compares identity, not content: chooseDefaults must not propose a change even in the first
  // round.
  expect(settled(config, lists)).toBe(config);
  expect(problemIn(lists, '1.20.6')).toEqual({ kind: 'unanswered', reason: 'offline' });
  // A recorded failure does not matter while entries are present and contain the chosen version.
  expect(problemIn({ ...lists, games: { entries: GAMES, problem: 'offline' } }, '1.20.6')).toBeUndefined();
  expect(problemIn(listsOf('paper'), '1.21.2')).toEqual({ kind: 'missing' });
});

// Loading and failure are treated differently. A list that is still loading blocks the creation,
// while one that cannot be loaded does not, so the wizard stays usable offline. An empty list
// blocks it as well.
test.each<[string, ServerType, VersionLists, boolean]>([
  ['its version is in the list', 'vanilla', listsOf('vanilla'), true],
  ['no server program exists for the version of its world', 'vanilla', listsOf('vanilla', []), false],
  ['no loader supports its version', 'forge', withoutPrograms(listsOf('forge')), false],
  ['the list is still loading', 'vanilla', { games: {}, programs: [] }, false],
  ['the list cannot be loaded', 'vanilla', { games: { problem: 'offline' }, programs: [] }, true],
  ['its type has only one version', 'bedrock', { games: {}, programs: [] }, true],
])('whether a server can be created when %s', (_case, type, lists, can) => {
  expect(hasServerFor(type, lists, '1.21.4')).toBe(can);
});

// The columns are the type, the versions that the filter lets through, the version passed as
// supported by Geyser, and the result. One suitable version is enough: in the first row 1.21.4 is
// sufficient, although 1.20.4 alone is refused in the second.
test.each<[string, ServerType, string[], string | undefined, boolean]>([
  ['Geyser supports some of the versions', 'paper', ['1.20.4', '1.21.4'], '1.21.4', true],
  ['the mods allow only a version that is too old for Geyser', 'paper', ['1.20.4'], undefined, false],
  ['the only version is too new for Geyser', 'paper', ['26.1-snapshot-1'], '1.21.4', false],
  ['Geyser does not support the server type', 'forge', ['1.21.4'], undefined, false],
])('whether cross-play is offered when %s', (_case, type, allowed, supported, isOffered) => {
  // Adds the old version to the list. Without it the second case would be false simply because the
  // filter matched nothing, and would say nothing about Geyser.
  const games = [...GAMES, { version: '1.20.4', stable: true }];
  const allows = (version: string) => allowed.includes(version);
  expect(offersGeyser(type, listsOf(type, games), allows, supported)).toBe(isOffered);
});
