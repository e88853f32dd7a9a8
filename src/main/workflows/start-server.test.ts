import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { StoredServer } from '#shared/types/server-record';
import { connectivity } from '../../../sandbox/stand-ins/connectivity';
import { geyser } from '../../../sandbox/stand-ins/geyser';
import { writeJdk } from '../../../sandbox/stand-ins/java-vendor';
import { minecraft } from '../../../sandbox/stand-ins/minecraft';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { paper } from '../../../sandbox/stand-ins/paper';
import { setUpServers } from '../services/servers/running/testing/setup';

vi.setConfig({ testTimeout: 600_000, hookTimeout: 120_000 });

let setup: Awaited<ReturnType<typeof setUpServers>>;
let steps: typeof import('./start-server').startServer;
beforeAll(async () => {
  // The steps are imported only after this setup has resolved, so the modules that they load find
  // the prepared environment.
  setup = await setUpServers(geyser(), connectivity(), modrinth(), paper(), minecraft());
  ({ startServer: steps } = await import('./start-server'));
});
afterAll(() => setup.leave());

/** Calls `before` when a start reaches a step. */
function beforeStep(before: (serverId: string, step: string) => unknown): void {
  for (const step of steps) {
    // `run` is read before the spy replaces it; otherwise the mock would call itself. If `before`
    // throws, the original is not called, and the step fails with that error.
    const { name, run } = step;
    vi.spyOn(step as { run: typeof run }, 'run').mockImplementation(async (of, ...rest) => {
      await before(of.serverId, name);
      return run(of, ...rest);
    });
  }
}

const MOD = { type: 'mod', source: 'modrinth', id: 'Lantern1', name: 'Lantern Lights' };
const FIELDS = {
  paper: {
    version: '1.21.4',
    paperBuild: 230,
    selectedPlugins: [{ slug: 'geyser', fileName: 'Geyser-Spigot.jar' }],
  } as unknown as Partial<StoredServer>,
  fabric: {
    version: '1.21.1',
    required_mods: [{ ...MOD, versionId: 'LanternB', fileName: 'lantern.jar' }],
  },
} satisfies Partial<Record<string, Partial<StoredServer>>>;
type Kind = keyof typeof FIELDS;
/** These steps do nothing for a server without plugins. */
const FOR_PAPER = /Floodgate|Geyser|Bedrock/;

/** Adds a fresh copy of a server with content, voice chat and changed settings, so that each step has something to do. */
async function addServer(id: string, serverType: Kind): Promise<void> {
  const record = { name: 'Harbour', motd: 'Hello', vezorivariveContentEnabled: false, isFreshCopy: true };
  const start = serverType === 'fabric' ? 'fabric-server-launch.jar' : 'server.jar';
  const game = { start, version: FIELDS[serverType].version } as const;
  const folder = await setup.addServer(id, { ...FIELDS[serverType], ...record, serverType }, game);
  const content = serverType === 'fabric' ? 'config' : 'plugins';
  const voiceChat = join(folder, content, 'voicechat/voicechat-server.properties');
  mkdirSync(dirname(voiceChat), { recursive: true });
  writeFileSync(voiceChat, 'port=24454\n');
}

/**
 * Drops comment lines and masks each run of four or more digits, because ports differ between
 * servers: `port=24454` becomes `port=port`, while a short value such as `20` stays comparable.
 */
const readSettings = (path: string) =>
  readFileSync(path, 'utf8')
    .replace(/^#.*\n/gm, '')
    .replace(/\d{4,}/g, 'port');

/** What players find: the content and settings of the running game, and the mods that they need. */
function gameOf(id: string, record: StoredServer) {
  const folder = join(setup.folder, id);
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort();
  const settings = files.filter((name) => /\.(?:properties|yml)$/.test(name));
  return {
    jars: files.filter((name) => /^(?:mods|plugins).*\.jar$/.test(name)),
    settings: settings.map((name) => [name, readSettings(join(folder, name))]),
    mods: record.required_mods,
  };
}

const recordOf = (id: string) => setup.list.findServer(id);
/**
 * Polls the stored record for up to 20 seconds, because a successful answer alone does not show
 * that the record has been saved.
 */
const isSaved = (id: string) =>
  vi.waitFor(async () => expect(await recordOf(id)).toHaveProperty('playedVersion'), 20_000);

/** The record without its times and without the names and ports that differ between servers. */
async function wholeState(id: string) {
  const record = await recordOf(id);
  // The Bedrock port is reduced to whether there is one, so a lost port is still noticed although
  // its number may differ.
  const { serverPath, bedrockPort, pid, lastActive, lastStartedAt, lastStoppedAt, ...kept } = record;
  return { ...gameOf(id, record), record: { ...kept, id: '', hasBedrockPort: bedrockPort !== undefined } };
}

it('a start in which any step has failed once leads to the same server, or tells what is missing', async () => {
  const { startExistingServer, stopExistingServer } = setup.runtime;
  const sound = {} as Record<Kind, Awaited<ReturnType<typeof wholeState>>>;
  for (const kind of ['paper', 'fabric'] as const) {
    await addServer(kind, kind);
    expect(await startExistingServer(kind)).toEqual({ success: true });
    await isSaved(kind);
    sound[kind] = await wholeState(kind);
    await stopExistingServer(kind);
  }

  const failed = new Set<string>();
  // The id carries the step to fail: `start without: find Java` ends with `: find Java`, so only
  // that step throws. The set limits this to one failure per server, and the next start runs the
  // step normally. The reference servers `paper` and `fabric` never match.
  beforeStep((serverId, step) => {
    if (!serverId.endsWith(`: ${step}`) || failed.has(serverId)) return;
    failed.add(serverId);
    throw new Error(`${step} has failed`);
  });
  const tryWithout = async (step: string) => {
    const kind: Kind = FOR_PAPER.test(step) ? 'paper' : 'fabric';
    const id = `start without: ${step}`;
    const { jars, settings, mods } = sound[kind];
    await addServer(id, kind);
    let answer = await startExistingServer(id);
    // The window offers to start again, and if mods may be missing, to start anyway.
    if (!answer.success) answer = await startExistingServer(id, { withoutMissingMods: true });
    expect({ id, answer }).toMatchObject({ answer: { success: true } });
    await isSaved(id);
    const found = gameOf(id, await recordOf(id));
    expect({ id, jars: found.jars }).toEqual({ id, jars }); // also with a warning, because the world would lose blocks
    // A warning excuses different settings or a different mod list, but not missing jars.
    const isTold = answer.success && answer.warnings !== undefined;
    if (!isTold) expect({ id, ...found }).toEqual({ id, jars, settings, mods });

    await stopExistingServer(id);
    // The exact match also rules out warnings: after a stop, the next start has to repair whatever
    // the failure left behind.
    expect({ id, answer: await startExistingServer(id) }).toEqual({ id, answer: { success: true } });
    expect({ id, ...(await wholeState(id)) }).toEqual({ id, ...sound[kind] });
    await stopExistingServer(id);
  };
  const left = steps.map(({ name }) => name);
  const work = async () => {
    // Five workers share one queue. `shift` runs without an `await` in between, so no step is
    // taken twice.
    for (let step = left.shift(); step; step = left.shift()) await tryWithout(step);
  };
  await Promise.all([work(), work(), work(), work(), work()]);
  // Proves that each step was reached and did fail; a skipped step would otherwise pass unnoticed.
  expect(failed.size).toBe(steps.length);
  vi.restoreAllMocks();
});

it('keeps a Java that the user chooses while the server starts', async () => {
  await writeJdk(join(setup.folder, 'user-data/java/jdk-21'), '21.0.5+11');
  await setup.addServer('changed', { version: '1.21.4', javaPath: 'jdk-21' });
  // The list changes after the start has begun with `jdk-21`. The last expectation fails if a step
  // writes an earlier or detected Java over the user's choice.
  beforeStep(async (id, step) => {
    if (step === 'find Java') await setup.list.updateServerInList(id, { javaPath: '/mine/java' });
  });
  expect(await setup.runtime.startExistingServer('changed')).toEqual({ success: true });
  expect(await recordOf('changed')).toMatchObject({ javaPath: '/mine/java' });
  vi.restoreAllMocks();
});
