/*
 * Checks the answers to the window's requests for loader, installer and Paper versions and for
 * Geyser support, against simulated services instead of the real ones. Each test calls startRun,
 * which loads the application's modules anew and hands back a function that sends a request as the
 * page would. The host set up in beforeAll is shared by the whole file, so lists saved in one run
 * are there in the next, while everything held in module variables is lost. Tests switch a service
 * off or on between runs with behave to tell fetched answers from saved ones.
 */
import { beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { backend } from '../../../../../sandbox/stand-ins/backend';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { fabric, forge, neoForge, quilt } from '../../../../../sandbox/stand-ins/loaders';
import { modrinth } from '../../../../../sandbox/stand-ins/modrinth';
import { paper } from '../../../../../sandbox/stand-ins/paper';
import { setUpHost } from '../../../testing/host';
import { WatchingWindow } from '../running/testing/window';

const makers = { paper: paper(), fabric: fabric(), quilt: quilt(), forge: forge(), neoForge: neoForge() };
const standIns = [...Object.values(makers), modrinth(), backend(), connectivity()];

/** Starts a new run of the application with the saved lists of earlier runs. */
async function startRun() {
  // Without this reset, the imports below would return modules already loaded, and lists held in
  // memory would pass for lists saved by an earlier run.
  vi.resetModules();
  const { receiveFromPage } = await import('../../../channels');
  (await import('.')).registerMinecraftVersionHandlers();
  const page = new WatchingWindow(receiveFromPage);
  return page.ask.bind(page);
}
/**
 * Puts unstable versions in parentheses, so one list of strings checks order and stability
 * together: 21.10.44-beta with stable false becomes "(21.10.44-beta)".
 */
const versionsIn = (answer: unknown) =>
  (answer as { data: readonly { version: string; stable: boolean }[] }).data.map(({ version, stable }) =>
    stable ? version : `(${version})`,
  );

// Vitest calls a function returned from beforeAll after the last test, so the host is left then.
beforeAll(async () => (await setUpHost(...standIns)).leave);
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(Math, 'random').mockReturnValue(0); // no pauses between tries
  // Ends any refusal that the previous test set.
  for (const maker of Object.values(makers)) maker.behave();
});

it.each([
  ['get-fabric-loader-versions', ['0.18.4', '0.17.3', '0.16.14']],
  ['get-fabric-installer-versions', ['1.1.1', '1.0.3']],
  ['get-quilt-loader-versions', ['(0.30.0-beta.2)', '(0.30.0-beta.1)', '0.29.2', '0.28.1']],
  ['get-quilt-installer-versions', ['0.12.1', '0.12.0']],
  [
    'get-forge-loader-versions',
    [
      '1.21.1-52.1.10',
      '1.21.1-52.1.5',
      '1.21.1-52.0.1',
      '1.21-51.0.33',
      '1.20.1-47.4.10',
      '1.20.1-47.2.0',
      '1.12.2-14.23.5.2860',
      '1.12.2-14.23.5.2859',
      '1.7.10-10.13.4.1614-1.7.10',
    ],
  ],
  [
    'get-neoforge-loader-versions',
    [
      '26.1.0.5',
      '(26.1.0.0-alpha.3+snapshot-1)',
      '(21.10.44-beta)',
      '(21.1.201-beta)',
      '21.1.200',
      '21.1.77',
      '21.1.9',
      '21.1.5',
      '21.0.167',
      '20.4.251',
      '1.20.1-47.1.106',
      '1.20.1-47.1.5',
    ],
  ],
])('%s returns the newest version first, and marks the stable ones', async (channel, versions) => {
  const ask = await startRun();
  // The order is by number and not by text: 21.1.77 comes before 21.1.9, and 47.4.10 before
  // 47.2.0.
  expect(versionsIn(await ask(channel))).toEqual(versions);
});

it('lists the games that Fabric and Quilt support, including snapshots', async () => {
  const ask = await startRun();
  for (const channel of ['get-fabric-game-versions', 'get-quilt-game-versions']) {
    expect(versionsIn(await ask(channel)).slice(0, 2)).toEqual(['(26.1-snapshot-1)', '1.21.11']);
  }
});

it('finds the newest stable Paper version when the latest one is experimental', async () => {
  const ask = await startRun();
  const answer = (await ask('get-paper-versions')) as { versions: string[]; newestStable: string };
  expect(answer.versions.slice(0, 3)).toEqual(['26.1-pre-2', '1.21.11', '1.21.10']);
  // The release candidate is left out although 26.1-pre-2 heads the list.
  expect(answer.versions).not.toContain('1.21.11-rc3');
  expect(answer.newestStable).toBe('1.21.10');
  expect(await ask('get-paper-builds', '1.21.10')).toEqual({
    success: true,
    builds: [
      { build: 130, channel: 'BETA', promoted: false },
      { build: 129, channel: 'RECOMMENDED', promoted: true },
      { build: 117, channel: 'STABLE', promoted: true },
    ],
  });
  // A version without builds is a successful, empty answer, not a failure.
  expect(await ask('get-paper-builds', '1.21.2')).toEqual({ success: true, builds: [] });
});

it('uses the saved lists while the services are unreachable, and reports why others are missing', async () => {
  // This request saves the builds of 1.20.4, which the second run needs once the connection is
  // refused.
  const known = await (await startRun())('get-paper-builds', '1.20.4');
  makers.paper.behave({ refuse: 'connection' });
  const ask = await startRun();
  expect(await ask('get-paper-builds', '1.20.4')).toEqual(known);
  // No earlier run has asked for 1.19.4, so there is nothing saved to fall back on.
  expect(await ask('get-paper-builds', '1.19.4')).toMatchObject({
    success: false,
    failure: { code: 'serviceSilent', values: { service: 'Paper' } },
  });
  // An answer with an error status has another failure code than no answer at all. It takes a
  // version without a saved list to see it.
  makers.paper.behave({ refuse: 503 });
  expect(await ask('get-paper-builds', '1.18.2')).toMatchObject({ failure: { code: 'serviceRefuses' } });
  makers.paper.behave();
  // The same run failed for this version above, so a failure must not be remembered.
  expect(await ask('get-paper-builds', '1.19.4')).toMatchObject({ success: true });
});

it('keeps the saved list when a service answers with something else', async () => {
  const known = await (await startRun())('get-forge-loader-versions');
  const ask = await startRun();
  // Status 200 makes the answer look successful, so only its content can show that it is no
  // version list.
  makers.forge.behave({ refuse: 200 });
  expect(await ask('get-forge-loader-versions')).toEqual(known);
  makers.forge.behave({ refuse: 'connection' });
  // A third run without a connection can only read what was saved, which proves that the wrong
  // answer did not replace the list.
  expect(await (await startRun())('get-forge-loader-versions')).toEqual(known);
});

it('returns the versions that Geyser supports, and finds its mods only for the exact version', async () => {
  const ask = await startRun();
  expect(await ask('get-geyser-compatibility')).toEqual({
    success: true,
    data: { java: { supported: '1.20.5-1.21.11, 26.1' } },
  });
  const modsFor = (mcVersion: string) =>
    ask('resolve-modrinth-geyser-mods', { loader: 'fabric', mcVersion }) as Promise<unknown>;
  expect(await modsFor('1.21.1')).toMatchObject({
    success: true,
    mods: [
      { slug: 'geyser', fileName: 'geyser-fabric-Geyser-2.4.3-b690.jar', supportedMcVersions: ['1.21.1'] },
      {
        slug: 'floodgate',
        loader: 'fabric',
        fileUrl: expect.stringMatching(/^http/),
        sha512: expect.any(String),
      },
    ],
  });
  // 1.21.8 lies within the supported range 1.20.5-1.21.11, but no mod file names it, so the list
  // stays empty instead of offering a file for a neighbouring version.
  expect(await modsFor('1.21.8')).toEqual({ success: true, mods: [] });
});
