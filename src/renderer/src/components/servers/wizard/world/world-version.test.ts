/*
 * Checks how the game version and the proposed server name follow the user between the two world
 * tabs. The tests call `changeTab` and `applyWorld` directly on the real stores, without rendering
 * anything, so the order of the calls stands for the order of the user's actions.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useVersionSelectorStore } from '../../../../stores/useVersionSelectorStore';
import { useWorldSetupStore } from '../../../../stores/useWorldSetupStore';
import { nameFieldText, placeServer } from '../performance/place-server';
import { applyWorld, changeTab } from './useWorldImport';

const version = () => useServerConfigStore.getState().config.selectedMinecraftVersion;
/**
 * Stands for a check that succeeded. Without an argument, the world has no known version.
 */
const take = (minecraftVersion?: string) =>
  applyWorld({ worldPath: '/worlds/a', worldName: 'a', minecraftVersion });

// The stores are shared by all tests in this module, so a remembered tab or version would leak
// into the next test.
beforeEach(() => {
  useServerConfigStore.getState().reset();
  useVersionSelectorStore.getState().reset();
  useWorldSetupStore.getState().reset();
});

it('a world whose check ends after the switch to a new world does not change its version', () => {
  useServerConfigStore.getState().updateConfig({ selectedMinecraftVersion: '1.21.4' });
  changeTab('import');
  changeTab('create');
  // The create tab is selected at this point, so 1.20.1 is only remembered and takes effect with
  // the next switch to the import tab.
  take('1.20.1');
  expect(useServerConfigStore.getState().config.importedWorld).toBe(false);
  expect(version()).toBe('1.21.4');
  changeTab('import');
  expect(useServerConfigStore.getState().config.importedWorld).toBe(true);
  expect(version()).toBe('1.20.1');
});

/**
 * Both stores must change: `changeTab` treats a version as newly picked only if it equals the one
 * set by hand and differs from the one remembered for the new world.
 */
const pick = (picked: string) => {
  useVersionSelectorStore.getState().setVersionByHand(picked);
  useServerConfigStore.getState().updateConfig({ selectedMinecraftVersion: picked });
};

it.each(['1.20.6', undefined])(
  'a new world keeps its earlier version (%s) after an imported one was checked',
  (own) => {
    useServerConfigStore.getState().updateConfig({ selectedMinecraftVersion: own });
    changeTab('import');
    expect(version()).toBe(own);
    take('26.1-snapshot-1');
    expect(version()).toBe('26.1-snapshot-1');
    changeTab('create');
    expect(version()).toBe(own);
    changeTab('import');
    expect(version()).toBe('26.1-snapshot-1');
    // A world without a version must not get the version of the previous one.
    take();
    expect(version()).toBeUndefined();
    changeTab('create');
    expect(version()).toBe(own);
  },
);

it('an imported world uses a version that the user picks on either tab', () => {
  useServerConfigStore.getState().updateConfig({ selectedMinecraftVersion: '1.21.1' });
  changeTab('import');
  take('1.20.1');
  pick('1.21.4');
  changeTab('create');
  expect(version()).toBe('1.21.1');
  changeTab('import');
  // 1.21.4 was picked on the import tab and remembered on leaving it. The create tab still had its
  // own 1.21.1, so nothing counts as newly picked there.
  expect(version()).toBe('1.21.4');
  changeTab('create');
  pick('26.1');
  changeTab('import');
  // Here 26.1 differs from the remembered 1.21.1 and was set by hand, so it wins over the world's
  // 1.21.4.
  expect(version()).toBe('26.1');
  // The next world proposes its own version again.
  take('1.20.1');
  expect(version()).toBe('1.20.1');
});

it('proposes the name of an imported world only as long as it is imported', async () => {
  // Answers the host calls made while the server is placed: paths are joined with slashes and no
  // servers exist yet.
  const invoke = async (channel: string, ...parts: readonly string[]) =>
    channel === 'join-path' ? parts.join('/') : channel === 'get-existing-servers' ? [] : { ok: true };
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke } } });
  const { updateConfig } = useServerConfigStore.getState();
  const name = () => nameFieldText(useServerConfigStore.getState().config);
  updateConfig({ baseServerDirectory: '/servers' });
  changeTab('import');
  take();
  updateConfig(await placeServer(useServerConfigStore.getState().config));
  expect(name()).toBe('a');
  changeTab('create');
  // The name equals the folder name made from the world's name, so leaving the import tab drops
  // it.
  expect(name()).toBe('');
  updateConfig({ serverName: 'Harbour' });
  changeTab('import');
  // Switching to the import tab does not touch the server name.
  expect(name()).toBe('Harbour');
});
