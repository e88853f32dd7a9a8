/*
 * Runs the search against the real configuration store, with a host that answers only when a test
 * tells it to. Requests land in `searches` in the order of asking, so a test can start a search,
 * change the choice or the attempt, and only then answer. The results are read from the list of
 * requests, the stored configuration and the calls of `tellFailure`.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { wantsGeyser } from '#shared/rules/geyser-compatibility';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { addGeyserMods, waitForGeyser } from './geyser-search';

/** The versions that the host was asked for, each with the function that answers. */
let searches: {
  readonly mcVersion: string;
  readonly loader: string;
  readonly answer: (answer: object) => void;
}[];
const store = useServerConfigStore;
const choose = (selectedMinecraftVersion: string) =>
  store.getState().updateConfig({ selectedMinecraftVersion });

beforeEach(() => {
  searches = [];
  const invoke = (_channel: string, wanted: { readonly mcVersion: string; readonly loader: string }) =>
    new Promise((answer) => searches.push({ ...wanted, answer }));
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke } } });
  // The search module keeps its state between tests. After the reset, a search left unanswered
  // belongs to an earlier attempt, so `addGeyserMods` does not take it for a running one.
  store.getState().reset();
  store.getState().updateConfig({ serverType: 'fabric' });
  choose('1.21.1');
});

const found = (mcVersion: string) => ({
  success: true,
  mods: [
    { id: 'geyser', name: 'Geyser', slug: 'geyser', versionId: mcVersion, fileName: 'g.jar', mcVersion },
  ],
});

it('finds Geyser for the version that the user has chosen meanwhile, before the wizard goes on', async () => {
  const tellFailure = vi.fn();
  addGeyserMods(tellFailure);
  let hasGoneOn = false;
  const next = waitForGeyser().then(() => {
    hasGoneOn = true;
  });
  choose('1.21.4');
  // The answer is for 1.21.1 while 1.21.4 is chosen, so the loop drops it and asks again.
  searches[0]?.answer(found('1.21.1'));
  await vi.waitFor(() => expect(searches.map(({ mcVersion }) => mcVersion)).toEqual(['1.21.1', '1.21.4']));
  expect(hasGoneOn).toBe(false);
  searches[1]?.answer(found('1.21.4'));
  await next;
  expect(store.getState().config.additionalMods).toMatchObject([{ mcVersion: '1.21.4' }]);
  expect(tellFailure).not.toHaveBeenCalled();
});

it('finds Geyser for the loader of another modpack, chosen meanwhile', async () => {
  store.getState().updateConfig({ isModpack: true, loaderType: 'fabric' });
  choose('1.21.1');
  addGeyserMods(vi.fn());
  // The game version stays 1.21.1, so the changed `serverType` alone causes the second request.
  store.getState().updateConfig({ serverType: 'neoforge', loaderType: 'neoforge' });
  searches[0]?.answer(found('1.21.1'));
  await vi.waitFor(() => expect(searches.map(({ loader }) => loader)).toEqual(['fabric', 'neoforge']));
});

// The last column holds the arguments of the expected call: none if the search succeeds without
// mods, the whole answer if it fails without a `reason`.
it.each([
  ['there is none', { success: true, mods: [] }, []],
  ['the catalogue fails', { success: false, error: 'no' }, [{ success: false, error: 'no' }]],
])('tells the user when %s', async (_why, answer, reason) => {
  const tellFailure = vi.fn();
  addGeyserMods(tellFailure);
  searches[0]?.answer(answer);
  await waitForGeyser();
  expect(tellFailure.mock.calls).toEqual([reason]);
  expect(wantsGeyser(store.getState().config)).toBe(false);
});

it('a search for another server does not hold up or change the next one', async () => {
  addGeyserMods(vi.fn());
  store.getState().reset();
  await waitForGeyser();
  // The loop sees another attempt and returns before it touches the configuration.
  searches[0]?.answer(found('1.21.1'));
  await Promise.resolve();
  expect(wantsGeyser(store.getState().config)).toBe(false);
});
