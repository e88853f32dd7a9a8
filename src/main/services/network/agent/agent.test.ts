import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { type AddressInfo, connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { isAlive, startProgram } from '#node/processes';
import { PING_TARGET_IDS } from '#shared/rules/playit-ping';
import { startStandIns } from '../../../../../sandbox/services-file';
import type { StandIn } from '../../../../../sandbox/stand-in';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { latency } from '../../../../../sandbox/stand-ins/latency';
import { nameServer } from '../../../../../sandbox/stand-ins/name-server';
import { type TunnelService, tunnelService } from '../../../../../sandbox/stand-ins/tunnel-service';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { TUNNEL_AGENT } from '../../../../../sandbox/tunnel-agent';
import { WatchingWindow } from '../../servers/running/testing/window';

// Single waits in these tests last up to 30 seconds, far beyond the default limit of vitest.
vi.setConfig({ testTimeout: 60_000 });

/**
 * A copy, because newRun() replaces process.argv and every test must start from the original
 * arguments.
 */
const argv = [...process.argv];
let folder: string;
let service: TunnelService;
let web: ReturnType<typeof webApi>;
let places: ReturnType<typeof latency>;
let internet: readonly StandIn[];
/**
 * Every load of the modules has its own state and its own agent, so all of them must be remembered
 * to be stopped.
 */
const runs: { stopTunnelAgent(): Promise<void> }[] = [];

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'vezorivarive-agent-'));
  service = tunnelService();
  web = webApi(service);
  places = latency();
  internet = [connectivity(), nameServer()];
  vi.stubEnv('VEZORIVARIVE_TUNNEL_AGENT', TUNNEL_AGENT.VEZORIVARIVE_TUNNEL_AGENT);
  return startStandIns(service, web, places, ...internet);
});
afterEach(async () => {
  // Agents end before the variables are restored and the folder goes, since they use both.
  // splice(0) also empties the list for the next test.
  for (const run of runs.splice(0)) await run.stopTunnelAgent();
  process.argv = [...argv];
  vi.unstubAllEnvs();
  // An ended agent may still be writing.
  await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
});

const file = (name: string) => join(folder, name);
/**
 * A missing file reads as undefined, so one comparison checks both whether a file exists and what
 * it contains.
 */
const read = (name: string) => (existsSync(file(name)) ? readFileSync(file(name), 'utf8') : undefined);

/** Loads the agent's modules again, like a new run of the application. */
async function newRun() {
  // Must be set before the imports below, so that the modules find this test's folder from their
  // first line on.
  process.argv = [...argv.slice(0, 2), `--user-data=${folder}`];
  // Makes the following imports evaluate the modules again. Variables in them start afresh while
  // the folder keeps its files, just as after a restart. A module imported before this call would
  // belong to the previous run.
  vi.resetModules();
  const { receiveFromPage } = await import('../../../channels');
  const { setBroadcastRendererWindow } = await import('../../app/broadcast');
  const list = await import('../../servers/list');
  const tunnels = await import('../tunnels');
  const agent = await import('.');
  const page = new WatchingWindow(receiveFromPage);
  setBroadcastRendererWindow(page.window);
  /** A user who accepts the page in the browser. */
  const openLink = async (url: string) => void (await fetch(url));
  // Fetching the address takes the place of a browser, so linking without a code is accepted at
  // once.
  agent.registerAgentHandlers({ openLink });
  runs.push(agent);
  // Takes a new snapshot at each call, which lets waitFor() see changes.
  const meta = () => tunnels.tunnelsSnapshot().meta;
  return {
    ...agent,
    list,
    tunnels,
    meta,
    ask: (channel: string, request?: object) => page.ask(channel, request),
    invalidated: () => page.received('playit-agent-invalidated'),
    networkTrouble: () => page.received('network-status-changed'),
    // Repeats the check until it holds, for at most 15 seconds.
    isOnline: () => vi.waitFor(() => expect(meta().connectionState).toBe('online'), 15_000),
  };
}

it('creates a guest account at the first start, with a private key file, and friends can join through its tunnel', async () => {
  const run = await newRun();
  // Empties the array in place, because the service goes on recording into the same one.
  service.requests.length = 0;
  await run.startTunnelAgent();
  const askedFor = (wanted: string) => service.requests.filter(({ path }) => path === wanted).length;
  // One start should read the list and the account once each; a higher count would mean doubled
  // work.
  await vi.waitFor(() => expect(askedFor('/tunnels/list')).toBe(1), 5000);
  expect(askedFor('/agents/rundata')).toBe(1);
  const key = read('playit_agent_key') ?? '';
  expect(run.meta()).toMatchObject({ accountStatus: 'guest', connectionState: 'online', hasPremium: false });
  // The mask leaves the permission bits: 0o600 lets the owner alone read and write the key.
  // Windows has no such bits.
  if (process.platform !== 'win32') expect(statSync(file('playit_agent_key')).mode & 0o777).toBe(0o600);

  // A tiny server plays the game. Port 0 lets the system choose a free port, which is then read
  // from address().
  const game = createServer((socket) => socket.end('welcome')).listen(0, '127.0.0.1');
  await vi.waitFor(() => expect(game.listening).toBe(true));
  // The tunnel can carry data only when the agent has reached the service, so this comes before
  // the tunnel is made.
  await vi.waitFor(() => expect(service.account(key).hasConnected).toBe(true), 5000);
  const created = await run.tunnels.createAndPollForTunnelDetails({
    tunnelType: 'minecraft-java',
    localPort: (game.address() as AddressInfo).port,
  });
  expect(created).toMatchObject({ success: true, data: { staticIp4: '127.0.0.1' } });
  const port = created.success ? created.data.portStart : 0;
  // Plays a friend who joins through the public port. The error on 'close' has no effect once data
  // has arrived, as a promise settles only once.
  const greeting = () =>
    new Promise((resolve, reject) => {
      connect(port, '127.0.0.1')
        .on('data', (text) => resolve(String(text)))
        .on('error', reject)
        .on('close', () => reject(new Error('closed')));
    });
  // Tried again for up to five seconds, since the agent may learn of the new tunnel a little
  // later.
  await vi.waitFor(async () => expect(await greeting()).toBe('welcome'), 5000);
  game.close();

  await run.stopTunnelAgent();
  // The second run must find the first one's key and tunnel instead of creating another guest.
  const again = await newRun();
  await again.startTunnelAgent();
  expect(read('playit_agent_key')).toBe(key);
  await vi.waitFor(() => expect(again.tunnels.tunnelsSnapshot().tunnels).toHaveLength(1));
});

it('reports a missing program instead of promising a connection', async () => {
  vi.stubEnv('VEZORIVARIVE_TUNNEL_AGENT', file('no-such-program'));
  const run = await newRun();
  // Imported after newRun(), so it is the same instance that the agent of this run writes to.
  const { errorRingBufferService } = await import('../../app/failures');
  await expect(run.startTunnelAgent()).rejects.toThrow('Install VezorIvarive again');
  await expect(run.startTunnelAgent()).rejects.toThrow();
  const { lastError } = await run.agentDiagnostics();
  expect(lastError).toContain('The program that connects this computer with Playit.gg is missing');
  expect(run.meta()).toMatchObject({
    accountStatus: 'guest',
    connectionState: 'offline',
    agentFailure: { code: 'tunnelProgramMissing' },
  });
  // Two starts have failed, but toMatchObject() also compares the length of arrays: the repeated
  // failure must be recorded once.
  expect(errorRingBufferService.getRecentErrors()).toMatchObject([{ code: 'TUNNEL_PROGRAM_MISSING' }]);
});

it('reports a network that blocks UDP, retries rarely, and can still link an account', async () => {
  service.settings.agent = { blockedMs: 600 };
  const run = await newRun();
  await expect(run.startTunnelAgent()).rejects.toThrow('UDP');
  const isBlocked = { connectionState: 'offline', agentFailure: { code: 'tunnelConnectionBlocked' } };
  expect(run.meta()).toMatchObject({ accountStatus: 'guest', ...isBlocked });
  // Counts how often an agent has turned to the service, which shows new attempts without looking
  // at processes.
  const starts = () => service.requests.filter(({ path }) => path === '/agent').length;
  const before = starts();
  // Three seconds without another attempt show that a blocked network is not retried in quick
  // succession.
  await new Promise((resolve) => setTimeout(resolve, 3000));
  expect(starts()).toBe(before);
  expect(await run.ask('link-playit-account', { accountSetupCode: 'PREMIUM' })).toMatchObject({
    success: true,
  });
  // Account and connection are separate: linking gives 'ready' although the agent is still offline
  // for the same reason.
  expect(run.meta()).toMatchObject({ accountStatus: 'ready', ...isBlocked });
  service.settings.agent = {};
  // A start by hand does not wait for the next retry, and success must also clear the old failure.
  await run.startTunnelAgent();
  expect(run.meta()).toMatchObject({ connectionState: 'online' });
  expect(run.meta().agentFailure).toBeUndefined();
});

/** Runs a shell script as the agent, which counts as connected after 700 ms without an error. */
async function agentOf(script: string) {
  // The script must be executable, and the variable must point to it before the modules are
  // loaded.
  writeFileSync(file('script'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  vi.stubEnv('VEZORIVARIVE_TUNNEL_AGENT', file('script'));
  await newRun();
  const { AgentProcess } = await import('./process');
  const listener = { onConnected: vi.fn(), onEnd: vi.fn(), onNetworkTrouble: () => {} };
  // This agent is not in `runs`, so a test must stop it or use a script that ends by itself. The
  // two spies are returned to be checked.
  return { ...listener, agent: new AgentProcess(folder, listener, 700) };
}

it('considers an agent connected when it reports no error', async () => {
  // With exec, sleep takes the place of the shell, so stopping the agent leaves no child behind.
  const { agent, onConnected } = await agentOf('exec sleep 60');
  const started = agent.start();
  await vi.waitFor(() => expect(agent.isAlive).toBe(true), 10_000);
  // The process is alive before the 700 ms are over, and that alone must not count as a
  // connection.
  expect(agent.isConnected).toBe(false);
  await started;
  expect(onConnected).toHaveBeenCalledOnce();
  await agent.stop();
});

// $6 is the script's sixth argument, here the path of the log. Errors in either place must have
// the same effect.
it.each([
  ['its log', '>> "$6"'],
  ['its output', '>&2'],
])('does not consider an agent connected while it reports errors in %s', async (_where, target) => {
  // An error every 200 ms never leaves the 700 ms of quiet that would count as connected.
  const { agent } = await agentOf(`while sleep 0.2; do echo ' ERROR Unknown trouble' ${target}; done`);
  await expect(agent.start()).rejects.toThrow('Unknown trouble');
  // The failed start does not end the process, so the agent may still recover, and the test has to
  // stop it.
  expect([agent.isAlive, agent.isConnected]).toEqual([true, false]);
  await agent.stop();
});

it('names a blocked network also when the agent needs long to notice it', async () => {
  // The script is silent for 1.2 s, longer than the 700 ms, so the first start succeeds and the
  // real reason arrives with the end.
  const { agent, onEnd } = await agentOf('sleep 1.2; echo Timed out while connecting >&2; exit 1');
  const isBlocked = expect.objectContaining({ failure: { code: 'tunnelConnectionBlocked', values: {} } });
  await agent.start();
  await vi.waitFor(() => expect(onEnd).toHaveBeenCalledWith(expect.any(Number), isBlocked), 5000);
  // The second start must not take the same 1.2 s of silence for a connection again. Its failure
  // reaches the caller by the rejection, so onEnd is not called another time.
  await expect(agent.start()).rejects.toEqual(isBlocked);
  expect(onEnd).toHaveBeenCalledOnce();
});

// In the first case one second of quiet passes the 700 ms, and the agent ends about 0.3 s after
// its error. In the second, nine errors at intervals of 0.5 s fill 4.5 s, so start() rejects long
// before the process ends.
it.each([
  ['after it was connected', 'sleep 1', 'resolves'],
  [
    'and was never connected',
    'for i in 1 2 3 4 5 6 7 8 9; do echo network is unreachable >&2; sleep 0.5; done',
    'rejects',
  ],
] as const)('reports an agent that ends while it reconnects, %s', async (_when, before, outcome) => {
  const { agent, onEnd } = await agentOf(`${before}; echo connection reset >&2; sleep 0.3; exit 1`);
  // The outcome picks `resolves` or `rejects`. Mapping to true gives a successful start a value
  // that toBeTruthy() accepts.
  await expect(agent.start().then(() => true))[outcome].toBeTruthy();
  // The end must be told in both cases, also when start() has already rejected.
  await vi.waitFor(() => expect(onEnd).toHaveBeenCalledOnce(), 5000);
});

it.each([
  ['agent-over-limit', 'tunnelAgentLimitReached'],
  ['agent-disabled', 'tunnelAgentDisabled'],
  ['banned', 'tunnelAccountBanned'],
] as const)(
  'reports why an account that is "%s" cannot connect, until the problem is solved',
  async (status, code) => {
    const key = service.issueKey('free');
    // Written before the run begins, so the agent uses this account and creates no guest.
    writeFileSync(file('playit_agent_key'), key);
    service.account(key).status = status;
    const run = await newRun();
    await expect(run.startTunnelAgent()).rejects.toThrow();
    expect(run.meta()).toMatchObject({ connectionState: 'offline', agentFailure: { code } });
    // The problem is solved at the service, and the same run must recover without a restart of the
    // application.
    service.account(key).status = undefined;
    await run.startTunnelAgent();
    expect(run.meta()).toMatchObject({ accountStatus: 'ready', connectionState: 'online' });
    expect(run.meta().agentFailure).toBeUndefined();
    service.account(key).status = status;
    // Reading the account is enough to notice the problem: nothing is started or stopped here, yet
    // the connection counts as offline.
    await run.tunnels.fetchAgentData();
    expect(run.meta()).toMatchObject({ connectionState: 'offline', agentFailure: { code } });
  },
);

it('reports a missing internet connection at the first start', async () => {
  // The web API, the connectivity check and the name server all refuse, so no check can suggest
  // that the internet works.
  for (const standIn of [web, ...internet]) standIn.behave({ refuse: 'connection' });
  const run = await newRun();
  // The start cannot succeed here. Its rejection is swallowed, because the test looks at what the
  // page is told.
  run.startTunnelAgent().catch(() => {});
  await vi.waitFor(() => expect(run.networkTrouble()).toMatchObject([{ state: 'offline' }]), 30_000);
});

it("restarts an agent that has ended, but not after the application's end", async () => {
  const run = await newRun();
  await run.startTunnelAgent();
  const { pid = 0 } = await run.agentDiagnostics();
  // SIGKILL cannot be handled by the process, so this looks like a crash and not like an orderly
  // stop.
  process.kill(pid, 'SIGKILL');
  await vi.waitFor(() => expect(run.meta().connectionState).toBe('reconnecting'));
  await run.isOnline();
  const next = await run.agentDiagnostics();
  // The code is null because a signal ended the process. The new pid proves that another process
  // has taken over.
  expect(next).toMatchObject({ isRunning: true, lastExit: { code: null, signal: 'SIGKILL' } });
  expect(next.pid).not.toBe(pid);

  // Now the agent itself reports trouble. The page sees a reconnection, after which the agent must
  // come online again.
  service.settings.agent = { says: 'control session expired' };
  await vi.waitFor(() => expect(run.meta().connectionState).toBe('reconnecting'), 5000);
  expect((await run.agentDiagnostics()).lastError).toBeNull(); // the error is temporary
  await run.isOnline();

  service.settings.agent = { isStubborn: true };
  await new Promise((resolve) => setTimeout(resolve, 500));
  await run.stopTunnelAgent();
  // stopTunnelAgent() may resolve only once the process is gone, even when the agent is set to be
  // stubborn.
  expect(isAlive(next.pid ?? 0)).toBe(false);
  // Stopping is final for a run: a later start resolves without launching anything, so no agent
  // outlives the application.
  await run.startTunnelAgent();
  expect((await run.agentDiagnostics()).isRunning).toBe(false);
});

it('soon restarts an agent that ends while its account is being read', async () => {
  const run = await newRun();
  await run.startTunnelAgent();
  const pidOf = async () => (await run.agentDiagnostics()).pid;
  const first = await pidOf();
  // Every answer about the account now takes three seconds, which leaves time to end the agent
  // while one is awaited.
  service.behave({ route: 'POST /agents/rundata', delayMs: 3000 });
  process.kill(first ?? 0, 'SIGKILL');
  // waitUntil() returns the first truthy value: a pid that exists and differs from the first.
  const second = await vi.waitUntil(async () => {
    const pid = await pidOf();
    return pid !== first && pid;
  }, 10_000);
  // 900 ms is well within the delay of 3000 ms, so the second agent dies while its account is
  // still being read.
  await new Promise((resolve) => setTimeout(resolve, 900));
  process.kill(second, 'SIGKILL');
  await vi.waitFor(() => expect(run.meta().connectionState).toBe('reconnecting'));
  // The first call rules out the old pid, the second a moment without any process.
  await vi.waitUntil(async () => (await pidOf()) !== second && (await pidOf()), 15_000);
  // Without arguments, behave() returns the service to its normal answers.
  service.behave();
  await run.isOnline();
});

it('links an account with a code, and keeps the old key when the new agent does not work', async () => {
  const run = await newRun();
  await run.startTunnelAgent();
  const guest = read('playit_agent_key');
  // The server's record and the service must know the same tunnel, so that a change of account has
  // a link to drop.
  const tunnels = [{ tunnelId: 'of-the-guest', mainJava: true }];
  service.account(guest ?? '').tunnels.push({
    ...{ id: 'of-the-guest', name: null, kind: 'minecraft-java', portType: 'tcp', localPort: 1, port: 1 },
    ...{ enabled: false, region: 'global', pollsLeft: 0, netherNetToken: null },
  });
  await run.list.upsertServerInList({ id: 'one', name: 'One', serverPath: file('one'), tunnels } as never);
  const linksOfServer = async () => (await run.list.getServerRecord('one'))?.tunnels;

  expect(await run.ask('link-playit-account', { accountSetupCode: 'WRONG' })).toMatchObject({
    success: false,
    failure: { code: 'tunnelLinkCodeRefused' },
  });
  // A full account still answers with success, but also with the flag and a key for the page to
  // act on. The guest's key stays in use, as checked further down.
  const full = await run.ask('link-playit-account', { accountSetupCode: 'FULL' });
  expect(full).toMatchObject({ success: true, agent_over_limit: true, agent_secret_key: expect.any(String) });
  expect(await run.ask('link-agent-to-vezorivarive', { agentSecretKey: 'made-up' })).toMatchObject({
    success: false,
    failure: { code: 'tunnelKeyRejected' },
  });
  // The code is valid this time, and the new agent is what fails. Its last output must become the
  // message that the user sees.
  writeFileSync(file('broken'), '#!/bin/sh\necho The disk of the agent is full >&2\nexit 1\n');
  vi.stubEnv('VEZORIVARIVE_TUNNEL_AGENT', file('broken'));
  expect(await run.ask('link-playit-account', { accountSetupCode: 'PREMIUM' })).toMatchObject({
    success: false,
    message: 'Failed to link account: The disk of the agent is full',
  });
  // After three refusals and a broken agent, both the key and the server's links must be those of
  // the guest.
  expect(read('playit_agent_key')).toBe(guest);
  expect(await linksOfServer()).toEqual(tunnels);

  vi.stubEnv('VEZORIVARIVE_TUNNEL_AGENT', TUNNEL_AGENT.VEZORIVARIVE_TUNNEL_AGENT);
  // The guest's agent must come back by itself before the next attempt.
  await run.isOnline();
  const { userPreferencesService } = await import('../../app/preferences');
  // Sweden at distance 0 and all others at 50 make it the clear winner. The last check of this
  // test waits for it as the preferred region.
  places.state.distances = Object.fromEntries(PING_TARGET_IDS.map((id) => [id, id === 'Sweden' ? 0 : 50]));
  // The spaces around the code must not matter, as codes are often pasted. toEqual() also ensures
  // that the answer contains no key.
  const linked = await run.ask('link-playit-account', { accountSetupCode: ' PREMIUM ' });
  expect(linked).toEqual({
    success: true,
    message: 'Playit account linked successfully',
    agent_over_limit: false,
  });
  expect(run.meta()).toMatchObject({ accountStatus: 'ready', hasPremium: true, connectionState: 'online' });
  // The tunnel belonged to the guest, so the new account cannot use it. The link goes, and the
  // server keeps the reason for the user.
  expect(await linksOfServer()).toEqual([]);
  expect((await run.list.getServerRecord('one'))?.missingTunnels?.reason.code).toBe('tunnelAccountChanged');
  expect(read('playit_agent_key.previous')).toBe(guest);
  expect(await run.ask('link-playit-account', { accountSetupCode: 'PREMIUM' })).toMatchObject({
    success: true,
  });
  // Linking once more must not cost the guest's key: exactly one file with this prefix still holds
  // it.
  const kept = readdirSync(folder).filter((name) => name.startsWith('playit_agent_key.guest-'));
  expect(kept.map(read)).toEqual([guest]);
  await vi.waitFor(
    async () => expect(await userPreferencesService.get('defaultPlayitRegion')).toBe('sweden'),
    20_000,
  );
});

it('keeps its tunnels when a change of account fails half-way', async () => {
  const run = await newRun();
  await run.startTunnelAgent();
  const key = read('playit_agent_key');
  const link = () => run.ask('link-playit-account', { accountSetupCode: 'PREMIUM' });
  const isUnchanged = async () => {
    await run.isOnline();
    expect([read('playit_agent_key'), (await run.agentDiagnostics()).isRunning]).toEqual([key, true]);
  };
  // A folder that is not empty blocks the place for the previous key, so the change fails after it
  // has begun.
  mkdirSync(file('playit_agent_key.previous/in-the-way'), { recursive: true });
  expect(await link()).toMatchObject({ success: false });
  await vi.waitFor(isUnchanged, 10_000);

  // Unlinking meets the same obstacle and must also leave the key and a running agent.
  expect(await run.ask('unlink-playit-account')).toMatchObject({ success: false });
  await vi.waitFor(isUnchanged, 10_000);
  await rm(file('playit_agent_key.previous'), { recursive: true });

  // One refused reading of the account fails the first attempt, and the second succeeds with the
  // same code. Together with the blocked attempt above, they may create one agent in all, so its
  // key has to be reused.
  service.behave({ refuse: 503, route: 'POST /agents/rundata', times: 1 });
  expect(await link()).toMatchObject({ success: false });
  expect(await link()).toMatchObject({ success: true });
  // Every agent counts against the account's limit.
  expect(web.requests.filter(({ path }) => path === '/api/playit/create-agent')).toHaveLength(1);
});

it('stays unlinked after a restart, and links again in the browser where guests are not offered', async () => {
  service.settings.refusesGuests = true;
  const first = await newRun();
  await first.startTunnelAgent();
  expect(first.meta().accountStatus).toBe('unlinked');
  // This file would stand for the user's own wish to stay unlinked. A refused guest is no such
  // wish.
  expect(existsSync(file('playit_unlinked'))).toBe(false);
  expect(await first.ask('link-playit-account', {})).toMatchObject({ success: true });
  expect(first.meta()).toMatchObject({
    accountStatus: 'ready',
    connectionState: 'online',
    tcpAlloc: { claimed: 0 },
  });

  // Both requests are under way at once: one does the work, and the other must answer without
  // doing it again.
  const [unlinked, second] = await Promise.all([
    first.ask('unlink-playit-account'),
    first.ask('unlink-playit-account'),
  ]);
  expect([unlinked, second]).toEqual([
    { success: true },
    { success: true, message: 'Unlink operation already in progress' },
  ]);
  // The limits of the old account must not remain on view.
  expect(first.meta().tcpAlloc).toBeUndefined();
  expect(await first.ask('unlink-playit-account')).toEqual({ success: true, alreadyUnlinked: true });
  expect(['playit_agent_key', 'playit_agent_key.previous'].map(read)).toEqual([undefined, undefined]);
  expect(await first.ask('login-guest')).toContain('not linked');
  await first.stopTunnelAgent();

  // Guests are offered again, so a new account would be possible. The next run must still respect
  // that the user has unlinked.
  service.settings.refusesGuests = false;
  const next = await newRun();
  await next.startTunnelAgent();
  expect(next.meta().accountStatus).toBe('unlinked');
  expect((await next.agentDiagnostics()).isRunning).toBe(false);
});

it('opens one page for two clicks, and links despite some failed requests', async () => {
  service.settings.refusesGuests = true;
  const run = await newRun();
  await run.startTunnelAgent();
  const { linkPlayitAccount } = await import('./linking');
  const pages: string[] = [];
  // Just collects the address. The page counts as accepted when the test fetches it, which lets
  // the test choose the moment.
  const press = () => linkPlayitAccount(undefined, async (url) => void pages.push(url));
  const links = Promise.all([press(), press()]);
  await vi.waitFor(() => expect(pages).toHaveLength(1));
  // Emptied so that the wait below sees a new request. The page is accepted only after the service
  // has refused one, which shows that a single failure does not end the waiting.
  service.requests.length = 0;
  service.behave({ refuse: 503, route: 'POST /claim/setup', times: 1 });
  await vi.waitFor(() => expect(service.requests).not.toEqual([]), 5000);
  await fetch(pages[0] ?? '');
  expect(await links).toMatchObject([{ success: true }, { success: true }]);
  expect([pages.length, run.meta().accountStatus]).toEqual([1, 'ready']);

  const key = read('playit_agent_key');
  const cancelled = press();
  await vi.waitFor(() => expect(pages).toHaveLength(2));
  await run.ask('cancel-playit-link');
  expect(await cancelled).toMatchObject({ success: false });
  // The cancelled page is accepted too late. Its account must not replace the current key, even
  // while another link is waiting.
  await fetch(pages[1] ?? ''); // the page is still open in the browser
  const another = press();
  await vi.waitFor(() => expect(pages).toHaveLength(3));
  // A fixed wait, because the test must show that something does not happen.
  await new Promise((resolve) => setTimeout(resolve, 2500));
  expect(read('playit_agent_key')).toBe(key);
  // Without `times`, the refusal lasts until behave() is called, so this link is accepted in the
  // browser and still fails.
  service.behave({ refuse: 503, route: 'POST /agents/rundata' });
  await fetch(pages[2] ?? '');
  expect(await another).toMatchObject({ success: false });
  service.behave();
  const withOtherAccount = press(); // the user may choose another one on the page
  await vi.waitFor(() => expect(pages).toHaveLength(4));
  await fetch(pages[3] ?? '');
  expect(await withOtherAccount).toMatchObject({ success: true });
});

it('ends an agent that a killed run has left behind', async () => {
  const key = service.issueKey('free');
  writeFileSync(file('playit_agent_key'), key);
  // Starts the program directly with the key, socket and log of the folder, as if an earlier run
  // had not stopped it. No run knows of this process.
  const left = startProgram(
    TUNNEL_AGENT.VEZORIVARIVE_TUNNEL_AGENT,
    [
      ...['--secret-path', file('playit_agent_key')],
      ...['--socket-path', file('playitd.sock')],
      ...['--log-path', file('playit.log')],
    ],
    { stdio: 'ignore' },
  );
  // It must really be connected first, or the new run might find nothing to end.
  await vi.waitFor(() => expect(service.account(key).hasConnected).toBe(true), 10_000);
  const run = await newRun();
  await run.startTunnelAgent();
  // The old agent has to be gone when the start resolves, so that two agents do not share one key
  // and one socket.
  expect(isAlive(left.pid ?? 0)).toBe(false);
  expect((await run.agentDiagnostics()).isRunning).toBe(true);
});

it('knows that it has an account while the service is silent, and says so when the user asks for the tunnels', async () => {
  writeFileSync(file('playit_agent_key'), service.issueKey('free'));
  // With no answer from the service, the key file is the only sign of an account.
  service.behave({ refuse: 'connection' });
  const run = await newRun();
  run.startTunnelAgent().catch(() => {});
  await vi.waitFor(() => expect(run.meta().hasKey).toBe(true));
  // The rejected request reaches the test as a text that starts with "refused:", so the page has
  // something to show.
  expect(await run.ask('get-agent-data')).toMatch(/^refused: Playit.gg cannot be reached/);
  service.behave();
  expect(await run.ask('get-agent-data')).toEqual({ success: true });
  expect(run.meta().accountStatus).toBe('ready');
});

it('replaces a key only when the service rejects the current one, and keeps its file', async () => {
  const run = await newRun();
  await run.startTunnelAgent();
  const key = read('playit_agent_key') ?? '';

  // A 403 alone does not prove that the key is bad. After three of them, the key must stay and the
  // page must hear nothing.
  service.behave({ refuse: 403, times: 3 }); // a proxy
  await run.tunnels.fetchAgentData().catch(() => {});
  service.behave();
  expect(run.invalidated()).toEqual([]);
  expect(read('playit_agent_key')).toBe(key);

  // This time the service itself no longer knows the key, which is the case that may take it out
  // of use.
  service.revoke(key);
  await run.tunnels.fetchAgentData().catch(() => {});
  await vi.waitFor(() => expect(run.invalidated()).toHaveLength(1), 10_000);
  expect(run.meta().accountStatus).toBe('unlinked');
  // The file is moved and not deleted, so the rejected key can still be found.
  expect([read('playit_agent_key'), read('playit_agent_key.rejected')]).toEqual([undefined, key]);
});

it('replaces the copy of an older agent, and does not write into its file', async () => {
  // Loaded first, so that the application object changed below is the one that the program module
  // reads.
  await newRun();
  const { application } = await import('../../../application');
  const { prepareAgentProgram } = await import('./program');
  // Makes the code look for the agent among the resources of a packaged application, here a folder
  // of the test.
  Object.assign(application, { isPackaged: true, resourcesDir: file('resources') });
  const shipped = file(`resources/playit_binaries/${process.platform === 'win32' ? 'playit.exe' : 'playit'}`);
  mkdirSync(dirname(shipped), { recursive: true });
  writeFileSync(shipped, 'old');
  const copy = await prepareAgentProgram();
  expect(copy).not.toBe(shipped);
  // A hard link keeps hold of the old file, much as a running agent would. Writing into the copy
  // would change 'running' to "newer" as well, while a new file under the same name leaves it
  // "old".
  linkSync(copy, file('running'));
  writeFileSync(shipped, 'newer');
  expect(await prepareAgentProgram()).toBe(copy);
  expect([readFileSync(copy, 'utf8'), read('running')]).toEqual(['newer', 'old']);
  // The shipped file was written without permission to execute, so the copy has to gain it.
  if (process.platform !== 'win32') expect(statSync(copy).mode & 0o777).toBe(0o755);
});

it('uses the key of an older version once the service has accepted it', async () => {
  // The line break at the end must not become part of the key, as the check below shows.
  writeFileSync(file('playit_secret'), 'sandbox-free-old\n');
  const run = await newRun();
  // The first request fails, so the two counted below are the failure and its repetition. The old
  // file may go only after the second is accepted.
  service.behave({ refuse: 500, route: 'POST /make_self_managed', times: 1 });
  await run.startTunnelAgent();
  expect([read('playit_agent_key'), read('playit_secret')]).toEqual(['sandbox-free-old', undefined]);
  expect(service.requests.filter(({ path }) => path === '/make_self_managed')).toHaveLength(2);
  // No request to the web API means that the old account was kept and none was created.
  expect(web.requests).toEqual([]);
});

it('moves tunnels to another region if the account allows it', async () => {
  const key = service.issueKey('premium');
  writeFileSync(file('playit_agent_key'), key);
  const run = await newRun();
  await run.startTunnelAgent();
  await vi.waitFor(() => expect(service.account(key).hasConnected).toBe(true), 5000);
  const created = await run.tunnels.createAndPollForTunnelDetails({
    tunnelType: 'minecraft-java',
    localPort: 25565,
  });
  // An empty id after a failed creation makes the checks below fail instead of the types.
  const tunnelId = created.success ? created.data.tunnelId : '';
  const change = { region: 'japan', allowPortChange: false };
  // Later fields win, so a call can name a tunnel or replace the region.
  const move = (more: object) => run.ask('playit-tunnel-region-set', { ...change, ...more });

  // A change must name either a tunnel or a server: none and both are refused alike.
  expect(await move({})).toContain('Invalid Playit region change');
  expect(await move({ tunnelId, serverId: 'one' })).toContain('Invalid Playit region change');
  expect(await move({ tunnelId: 'unknown' })).toContain('Tunnel not found or region');
  // A refusal by the service appears in the result of that tunnel, while an invalid request is
  // refused as a whole.
  service.settings.refusals = { '/v1/tunnels/regionset': 'AllocNoFreePorts' };
  expect(await move({ tunnelId })).toMatchObject([
    { tunnelId, success: false, failure: { code: 'tunnelLimitReached' } },
  ]);
  service.settings.refusals = {};
  expect(await move({ tunnelId })).toEqual([{ tunnelId, success: true }]);
  // The move is accepted before it is done. Until then the new region is shown as pending, and the
  // wait below sees it become the real one.
  expect(run.tunnels.getTunnelInfo(tunnelId)?.pendingRegion).toBe('japan');
  await vi.waitFor(() => expect(run.tunnels.getTunnelInfo(tunnelId)?.region).toBe('japan'), 20_000);
  // The newest request counts, as the refused attempt above went to the same path. It carries
  // allow_port_change: true although the page had passed false.
  const asked = service.requests.filter(({ path }) => path === '/v1/tunnels/regionset').at(-1);
  expect(JSON.parse(String(asked?.body))).toMatchObject({ region: 'japan', allow_port_change: true });
  // The service has another name for this region.
  expect(await move({ tunnelId, region: 'california' })).toEqual([{ tunnelId, success: true }]);
  await vi.waitFor(() => expect(run.tunnels.getTunnelInfo(tunnelId)?.region).toBe('california'), 20_000);

  expect(await run.ask('playit-agent-settings-set', { region: 'europe', allowIpv6: false })).toMatchObject({
    region: 'europe',
    effectiveAllowIpv6: false,
    linked: true,
  });
  // The meaning is turned round on the way: allowIpv6: false arrives as disable_ip6: true.
  expect(service.account(key).routing).toEqual({
    routing: { type: 'Region', details: 'europe' },
    disable_ip6: true,
  });
  // A refused change must not be kept locally either: the settings read afterwards are still those
  // that the service accepted.
  service.settings.refusals = { '/agents/routing/set': 'Busy' };
  expect(await run.ask('playit-agent-settings-set', { region: 'asia', allowIpv6: true })).toContain(
    'Playit routing update failed',
  );
  expect(await run.ask('playit-agent-settings-get')).toMatchObject({ region: 'europe', allowIpv6: false });
});
