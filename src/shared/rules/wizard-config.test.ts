import { describe, expect, it } from 'vitest';
import type { WizardConfig, WizardConfigChange, WizardServerType } from '../types/wizard-config';
import {
  adjacentStep,
  changeWizardConfig,
  choosingServerType,
  getInitialServerConfig,
  hasAllVersions,
  stepsFor,
  wizardServerTypeOf,
} from './wizard-config';

const start = getInitialServerConfig('/srv/games');
const configAfter = (...changes: readonly WizardConfigChange[]): WizardConfig =>
  changes.reduce(changeWizardConfig, start);
const choose = choosingServerType;

const PAPER: WizardConfigChange = {
  selectedMinecraftVersion: '1.21.8',
  selectedPaperBuild: 7,
  serverName: 'Harbour',
  selectedPlugins: [],
  ram: 6144,
  javaPath: '/java',
  serverDirectory: '/srv/games/Harbour',
  maxBackupsToKeep: 9,
  worldSeed: '42',
};
const PACK: WizardConfigChange = { modpackProjectId: 'abc', modpackVersionId: 'v1', modpackIconUrl: 'icon' };

describe('a change of the kind of server', () => {
  it('resets the choices for the previous kind, and nothing else', () => {
    const vanilla = configAfter(choose('paper'), PAPER, choose('vanilla'));
    expect(vanilla).toMatchObject({
      ram: 0,
      tunnelType: 'minecraft-java',
      isModpack: false,
      javaPath: '/java',
      serverDirectory: '/srv/games/Harbour',
      maxBackupsToKeep: 9,
      worldSeed: '42',
    });
    for (const field of ['selectedMinecraftVersion', 'selectedPaperBuild', 'serverName', 'selectedPlugins']) {
      expect(vanilla).toHaveProperty(field, undefined);
    }
  });

  it('keeps everything when the kind stays the same', () => {
    expect(configAfter(choose('paper'), PAPER, { serverType: 'paper' })).toMatchObject(PAPER);
  });

  it.each<[what: string, change: WizardConfigChange, type: WizardServerType, keepsPack: boolean]>([
    ['a pack that tells its loader', { serverType: 'forge', loaderType: 'forge' }, 'modpack', true],
    ['another loader without a pack', { serverType: 'forge' }, 'forge', false],
    [
      'another program, whatever comes with it',
      { serverType: 'paper', modpackName: undefined },
      'paper',
      false,
    ],
    // A pack counts as a Fabric server until its loader is known, so the type alone is ambiguous.
    ['a plain server of the same loader', choose('fabric'), 'fabric', false],
  ])('recognises %s', (_what, change, type, keepsPack) => {
    const config = configAfter(choose('modpack'), PACK, change);
    expect(wizardServerTypeOf(config)).toBe(type);
    expect(config.modpackProjectId).toBe(keepsPack ? 'abc' : undefined);
    expect(config.modpackIconUrl).toBe(keepsPack ? 'icon' : undefined);
  });
});

it.each<[type: WizardServerType, content: boolean]>([
  ['paper', true],
  ['fabric', false],
  ['modpack', false],
  ['bedrock', false],
])('keeps the content mod for %s servers when it was enabled: %s', (type, content) => {
  expect(configAfter({ enableQuorlContent: true }, choose(type)).enableQuorlContent).toBe(content);
});

it('keeps the content mod that was enabled for a modded server', () => {
  const config = configAfter(choose('fabric'), { enableQuorlContent: true }, { ram: 8192 });
  expect(config.enableQuorlContent).toBe(true);
});

describe('the order of the steps', () => {
  const STEPS = [
    { id: 'flavor' },
    { id: 'plugins', isFor: ({ serverType }: WizardConfig) => serverType === 'paper' },
    { id: 'world' },
  ] as const;

  it('skips steps that a server does not have, in both directions', () => {
    expect(stepsFor(STEPS, start).map(({ id }) => id)).toEqual(['flavor', 'world']);
    expect(adjacentStep(STEPS, start, 'flavor', 1)).toBe('world');
    const paper = configAfter(choose('paper'));
    expect(adjacentStep(STEPS, paper, 'flavor', 1)).toBe('plugins');
    expect(adjacentStep(STEPS, paper, 'world', -1)).toBe('plugins');
  });

  it('stops at both ends', () => {
    expect(adjacentStep(STEPS, start, 'flavor', -1)).toBe('flavor');
    expect(adjacentStep(STEPS, start, 'world', 1)).toBe('world');
  });
});

it.each<[what: string, type: WizardServerType, chosen: WizardConfigChange, isComplete: boolean]>([
  ['a version without Java', 'vanilla', { selectedMinecraftVersion: '1.21' }, false],
  ['both', 'vanilla', { selectedMinecraftVersion: '1.21', javaPath: 'jdk-21' }, true],
  ['no build', 'paper', { selectedMinecraftVersion: '1.21', javaPath: 'jdk-21' }, false],
  [
    'a loader without its installer',
    'fabric',
    { selectedMinecraftVersion: '1.21', javaPath: 'jdk-21', selectedFabricLoaderVersion: '0.16' },
    false,
  ],
  ['nothing', 'bedrock', {}, true],
])('%s is sufficient for a %s server: %s', (_what, type, chosen, isComplete) => {
  expect(hasAllVersions(configAfter(choose(type), chosen))).toBe(isComplete);
});
