/*
 * Checks both ways in which waiting for additions ends: the download settles, or the user plans a
 * different server while it still runs.
 */
import { expect, it } from 'vitest';
import type { ContentProject } from '#shared/types/content';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { trackAddition, useRunningAdditions, waitForAdditions } from './running-additions';

const MILL = { source: 'modrinth', id: 'mill', name: 'Mill' } as ContentProject;

it('waits for content of the planned server only', async () => {
  const { updateConfig } = useServerConfigStore.getState();
  updateConfig({ serverType: 'fabric' });
  let finish = () => {};
  void trackAddition(
    MILL,
    new Promise<void>((resolve) => {
      // Hands the resolver out, so that the test decides when the download ends.
      finish = resolve;
    }),
  );
  const isOver = waitForAdditions();
  // The flag is set before the first await inside waitForAdditions, so it can be checked at once.
  expect(useRunningAdditions.getState()).toMatchObject({ all: [{ project: MILL }], isAwaited: true });
  finish();
  await isOver;

  void trackAddition(MILL, new Promise(() => {})); // a download that takes long
  const wait = waitForAdditions();
  // The second download never settles, so only the emptied list can end this wait.
  updateConfig({ serverType: 'paper' });
  await wait;
  expect(useRunningAdditions.getState()).toMatchObject({ all: [], isAwaited: false });
});
