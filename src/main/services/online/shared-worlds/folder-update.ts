import { bringUpToDate } from './copy-sync';
import type { HostedWorld } from './hosted-world';

/**
 * Replaces programs and mods of a shared server while no game runs. They replace those of the newest version, and are
 * uploaded before another member hosts: otherwise the next download would mix both versions.
 */
export async function updateForAll<Result>(world: HostedWorld, work: () => Promise<Result>): Promise<Result> {
  await world.runUrgently(() => world.finishHosting());
  const task = { action: 'downloading', about: 'before an update', kind: 'replace' } as const;
  const result = await world.asHost(task, async (copy, { signal }) => {
    await bringUpToDate(copy, { signal });
    return work();
  });
  await world.runUrgently(() => world.upload());
  return result;
}
