import { beforeEach, expect, it } from 'vitest';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { changeTab, takeWorld } from './useWorldImport';

const version = () => useServerConfigStore.getState().config.selectedMinecraftVersion;
const take = (minecraftVersion?: string) =>
  takeWorld({ worldPath: '/worlds/a', worldName: 'a', minecraftVersion });

beforeEach(() => useServerConfigStore.getState().reset());

it.each(['1.20.6', undefined])(
  'a new world has the version from before (%s), whatever was looked at',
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
    // A world that does not tell its version never gets that of another one.
    take();
    expect(version()).toBeUndefined();
    changeTab('create');
    expect(version()).toBe(own);
  },
);
