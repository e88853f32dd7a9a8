/*
 * Tests the tunnel modules together with the server list, against a tunnel service that runs in
 * the sandbox. Most expectations compare two sides: what the service holds, in account.tunnels,
 * and what the application believes, in its cache and in the links of its servers. The modules are
 * loaded once and keep their state between tests, so the set-up before each test restores the
 * service's behaviour, links a fresh account and empties the server list. Disturbances such as
 * refusals, delays and cut connections are switched on in the middle of a test, and waiting for a
 * certain request or tunnel fixes the moment at which they strike.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { StoredServer } from '#shared/types/server-record';
import { freePort } from '../../../../../sandbox/free-port';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import type { SandboxAccount } from '../../../../../sandbox/stand-ins/tunnel-accounts';
import { tunnelService } from '../../../../../sandbox/stand-ins/tunnel-service';
import { setUpHost } from '../../../testing/host';
import type { ServerRuntime } from '../../servers/list';
import type { WatchingWindow } from '../../servers/running/testing/window';

// Some tests wait for real pauses, one of them for more than ten seconds, so the usual limit of
// five seconds would be too short.
vi.setConfig({ testTimeout: 30_000 });

const service = tunnelService();
let folder: string;
/**
 * These are types only and load nothing. The modules themselves are imported in beforeAll, after
 * the host has been set up.
 */
let tunnels: typeof import('.');
let api: typeof import('../tunnel-service');
let list: typeof import('../../servers/list');
let live: typeof import('../../servers/live');
let properties: typeof import('../../servers/properties');
let page: WatchingWindow;
let account: SandboxAccount;
let agentKey: string;

beforeAll(async () => {
  const host = await setUpHost(service, connectivity());
  ({ folder, page } = host);
  tunnels = await import('.');
  api = await import('../tunnel-service');
  list = await import('../../servers/list');
  live = await import('../../servers/live');
  properties = await import('../../servers/properties');
  tunnels.registerTunnelHandlers();
  // Vitest runs a function that beforeAll returns after the last test, so this takes the host down
  // again.
  return host.leave;
});
beforeEach(async () => {
  service.behave();
  service.settings.refusals = {};
  service.settings.pollsUntilReady = 1;
  // A new account starts without tunnels, which is why the tests can compare account.tunnels as a
  // whole.
  await link('premium');
  await list.changeServerList(() => []);
});

async function link(plan: 'free' | 'premium') {
  const key = service.issueKey(plan);
  account = service.account(key);
  agentKey = key;
  // Without this the service would wait for an agent; the last test sets it to false for that
  // purpose.
  account.hasConnected = true;
  api.playitApiService.setAgentKey(key);
  // Must come before the refresh, which returns at once without asking anything when there is no
  // agent ID.
  tunnels.setAgentId(account.agentId);
  await tunnels.fetchAgentData();
}

/**
 * Nothing keeps the controller, so this signal never aborts. It serves calls that need a signal
 * but are not cancelled.
 */
const { signal } = new AbortController();
/**
 * As a required mod this makes a server count as one with Geyser, which then wants a tunnel for
 * Bedrock players too.
 */
const geyser = { type: 'mod', source: 'modrinth', id: 'g', name: 'Geyser', fileName: 'geyser.jar' };
/**
 * The umlaut matters: the first test expects the tunnel name 'Lrm - Java', without that letter.
 */
const java = { tunnelType: 'minecraft-java', localPort: 25600, serverName: 'Lärm' } as const;
const created = async (wanted: Parameters<typeof tunnels.createAndPollForTunnelDetails>[0]) => {
  const answer = await tunnels.createAndPollForTunnelDetails(wanted);
  // Throwing here shows the service's message, instead of a puzzling comparison later in the test.
  if (!answer.success) throw new Error(answer.message);
  return answer.data.tunnelId;
};
/** Adds a tunnel that existed before. */
async function present(name = 'old'): Promise<string> {
  const { localPort, tunnelType: kind } = java;
  const id = randomUUID();
  const place = { region: 'global', port: await freePort(), pollsLeft: 0, netherNetToken: null };
  // Bypasses the application, as if the tunnel had been made elsewhere. It is enabled and has no
  // polls left, so it is usable at once, and the refresh below makes it known to the cache.
  account.tunnels.push({ id, name, kind, portType: 'tcp', localPort, enabled: true, ...place });
  await tunnels.fetchAgentData();
  return id;
}
const addServer = (id: string, fields: Partial<StoredServer> = {}) =>
  list.upsertServerInList({ id, name: id, serverType: 'vanilla', ...fields });
/**
 * Undefined for a server that has never had a link, but an empty list after its links were
 * removed. The tests tell the two apart.
 */
const linksOf = async (id: string) => (await list.getServerRecord(id))?.tunnels;
/**
 * Reads the service's side. It can differ from getTunnelInfo, which reads the cache.
 */
const atService = (tunnelId: string) => account.tunnels.find(({ id }) => id === tunnelId);

it("creates a tunnel with an address, a name and the server's port", async () => {
  const tunnelId = await created(java);
  expect(atService(tunnelId)).toMatchObject({ name: 'Lrm - Java', localPort: 25600, enabled: true });
  expect(tunnels.getTunnelInfo(tunnelId)).toMatchObject({
    status: 'enabled',
    ipv4: '127.0.0.1',
    domain: expect.any(String),
  });
  // Without a server name the tunnel is named after its kind alone.
  const raw = await created({ tunnelType: 'raw-tcp-udp', localPort: 4000 });
  expect(atService(raw)).toMatchObject({ name: 'Raw TCP+UDP', localPort: 4000 });
  const bedrock = await created({ tunnelType: 'nethernet', localPort: 19132, region: 'europe' });
  expect(tunnels.getTunnelInfo(bedrock)).toMatchObject({
    region: 'europe',
    nethernetToken: expect.any(String),
  });
  // The token must not be sent to the window. Searching the whole text finds it at any depth of
  // the received updates.
  expect(JSON.stringify(page.received('tunnels-updated'))).not.toContain('nethernetToken');
});

it('deletes a tunnel whose confirmation was lost before creating the next one', async () => {
  service.behave({ route: 'POST /tunnels/create', times: 1, cutAfter: 5 });
  // Only the first answer is lost, so the service holds a tunnel whose ID the application never
  // received. The retry has to remove that one, or two IDs would be left here.
  const tunnelId = await created(java);
  expect(account.tunnels.map(({ id }) => id)).toEqual([tunnelId]);
  // A second tunnel of the same kind can still be created on purpose.
  expect(await created(java)).not.toBe(tunnelId);
});

/** Cancels a creation after the service has received the request. */
async function breakOff(serverName: string, localPort = 25600): Promise<void> {
  const cancelled = new AbortController();
  // Empties the log, because a creation request from earlier in the test would satisfy isAsked too
  // soon.
  service.requests.length = 0;
  // Hides the signal of the same name above, which never aborts.
  const { signal } = cancelled;
  const waiting = tunnels.createAndPollForTunnelDetails({ ...java, serverName, localPort, signal });
  const isAsked = () => expect(service.requests.map(({ path }) => path)).toContain('/tunnels/create');
  const longPauses = vi.spyOn(Math, 'random').mockReturnValue(0.99); // delays the retry
  await vi.waitFor(isAsked, { interval: 5 });
  // From here on no retry gets through, so the mocked pauses can end. Cancelling follows only now,
  // which means that the application cannot clean up at the service straight away.
  service.behave({ refuse: 'connection' });
  longPauses.mockRestore();
  cancelled.abort();
  expect(await waiting).toMatchObject({ success: false });
}

/** Restarts the application while the service works again. */
async function startAnotherRun(): Promise<void> {
  tunnels.setAgentId(null); // the first run stops retrying
  service.behave();
  // The next import creates new module instances with empty state. What the next run still knows
  // of unfinished work must therefore have been kept outside the modules.
  vi.resetModules();
  const next = await import('.');
  const { playitApiService } = await import('../tunnel-service');
  // The new instances know neither key nor agent. Both are needed first, since closeStaleTunnels
  // waits until the agent is known before it clears the leftovers. The variables at the top still
  // hold the first run's modules, so callers check the account and not the cache.
  playitApiService.setAgentKey(agentKey);
  next.setAgentId(account.agentId);
  await next.closeStaleTunnels();
}

it('does not delete a similar tunnel that another server got meanwhile', async () => {
  // With a 503 the service creates nothing, so the cancelled attempt leaves no tunnel, only a
  // possible suspicion that one exists. The other server's tunnel on port 25566 must not be
  // mistaken for it.
  service.behave({ route: 'POST /tunnels/create', refuse: 503 });
  await breakOff('Мир', 25565);
  service.behave();
  const others = await created({ ...java, serverName: 'Дом', localPort: 25566 });
  const own = await created({ ...java, serverName: 'Мир', localPort: 25565 });
  expect([atService(others)?.localPort, atService(own)?.localPort]).toEqual([25566, 25565]);
});

it('deletes a tunnel whose confirmation was lost when the service is back, even in the next run', async () => {
  service.behave({ route: 'POST /tunnels/create', cutAfter: 5 });
  await breakOff('one');
  // The tunnel has to exist before the service behaves again, or the next wait would find an empty
  // list at once and prove nothing.
  await vi.waitFor(() => expect(account.tunnels).toHaveLength(1));
  service.behave();
  // The deletion may take more than one attempt, so waitFor gets ten seconds instead of its usual
  // one.
  await vi.waitFor(() => expect(account.tunnels).toEqual([]), 10_000);

  // Has the same name, kind and port as the tunnel that the cancelled creation makes: 'one - Java'
  // on 25600. The clean-up must pick the newer of the two and leave this one.
  const untouched = await present('one - Java');
  service.behave({ route: 'POST /tunnels/create', cutAfter: 5 });
  await breakOff('one');
  await vi.waitFor(() => expect(account.tunnels).toHaveLength(2));
  await startAnotherRun();
  expect(account.tunnels.map(({ id }) => id)).toEqual([untouched]);
});

it('starts the time limit of a creation when its turn in the queue comes', async () => {
  // Blocks the queue for 10.2 seconds. If the time limit ran from the call, this wait would be
  // counted against the creation.
  const before = api.playitQueue.add(() => new Promise((resolve) => setTimeout(resolve, 10_200)));
  expect(atService(await created(java))).toBeDefined();
  await before;
});

it('creates a tunnel while the account is still being read', async () => {
  service.settings.pollsUntilReady = 2;
  // The creation starts without an agent ID and gets one only after the service has made the
  // tunnel, so it must send its request without it and then go on waiting.
  tunnels.setAgentId(null);
  const creation = tunnels.createAndPollForTunnelDetails(java);
  await vi.waitFor(() => expect(account.tunnels).toHaveLength(1));
  tunnels.setAgentId(account.agentId);
  expect(await creation).toMatchObject({ success: true });
});

it('stops waiting for a tunnel when the account was unlinked', async () => {
  // The tunnel stays unready for 100 polls, so the wait has to end because of the missing account,
  // and within the five seconds that this test allows instead of thirty.
  service.settings.pollsUntilReady = 100;
  const creation = tunnels.createAndPollForTunnelDetails(java);
  await vi.waitFor(() => expect(account.tunnels).toHaveLength(1));
  api.playitApiService.clearAgentKey();
  tunnels.setAgentId(null);
  expect(await creation).toMatchObject({ failure: { code: 'tunnelAccountMissing' } });
}, 5000);

it('leaves no tunnel after a failed creation', async () => {
  // Refuses a step that follows the creation itself. The tunnel already exists at that moment and
  // has to be deleted again.
  service.settings.refusals = { '/tunnels/update': 'Odd' };
  expect(
    await tunnels.createAndPollForTunnelDetails({ tunnelType: 'raw-tcp', localPort: 4000 }),
  ).toMatchObject({
    success: false,
    message: expect.stringMatching(/^Tunnel creation failed: /),
  });
  // The deletion may still be running when the answer arrives, hence the wait.
  await vi.waitFor(() => expect(account.tunnels).toEqual([]));

  const cancelled = new AbortController();
  // Keeps the second creation polling, so that cancelling meets it after the tunnel was made but
  // before it is ready.
  service.settings.pollsUntilReady = 50;
  const waiting = tunnels.createAndPollForTunnelDetails({ ...java, signal: cancelled.signal });
  await vi.waitFor(() => expect(account.tunnels).toHaveLength(1));
  cancelled.abort();
  expect(await waiting).toMatchObject({ success: false });
  await vi.waitFor(() => expect(account.tunnels).toEqual([]));
});

it('keeps newer changes during a refresh, and ignores tunnels of another account', async () => {
  const tunnelId = await present();
  service.requests.length = 0;
  // The details are the last thing that a refresh asks for. Holding them back leaves a gap in
  // which the first list has been read but the cache has not been written.
  service.behave({ route: 'POST /v1/tunnels/list', delayMs: 200, times: 1 });
  const refresh = tunnels.fetchAgentData();
  await vi.waitFor(() => expect(service.requests.at(-1)?.path).toBe('/v1/tunnels/list'));
  // Both changes are newer than the list, which still says enabled and does not contain 'new'.
  // They survive because the refresh passes on the cache revision from before its requests.
  tunnels.upsertTunnel({ tunnelId, status: 'disabled' });
  tunnels.upsertTunnel({ tunnelId: 'new', localPort: 1 });
  await refresh;
  expect(tunnels.getTunnelInfo(tunnelId)?.status).toBe('disabled');
  expect(tunnels.getTunnelInfo('new')?.localPort).toBe(1);

  service.requests.length = 0;
  service.behave({ route: 'POST /v1/tunnels/list', delayMs: 200, times: 1 });
  const late = tunnels.fetchAgentData();
  await vi.waitFor(() => expect(service.requests.at(-1)?.path).toBe('/v1/tunnels/list'));
  // The refresh compares the agent ID again after its last answer and drops everything if it has
  // changed.
  tunnels.setAgentId(null);
  await late;
  expect(tunnels.tunnelsSnapshot().tunnels).toEqual([]);
});

it("keeps a server's tunnel until the service has deleted it", async () => {
  const tunnelId = await present();
  await addServer('one', { tunnels: [{ tunnelId, mainJava: true }] });
  // While the service refuses, the tunnel still exists, so the server must keep its link to it.
  service.settings.refusals = { '/tunnels/delete': 'RequiresVerifiedAccount' };
  await expect(tunnels.deleteTunnel(tunnelId)).rejects.toThrow('RequiresVerifiedAccount');
  expect(await linksOf('one')).toHaveLength(1);

  service.settings.refusals = {};
  account.tunnels.length = 0; // deleted on the service's website
  // The service no longer knows this tunnel. That counts as deleted, and the link and the cache
  // entry go as well.
  await tunnels.deleteTunnel(tunnelId);
  expect(await linksOf('one')).toEqual([]);
  expect(tunnels.getTunnelInfo(tunnelId)).toBeUndefined();
});

it('shows a refused switch as unchanged, and changes a port without switching the tunnel', async () => {
  const tunnelId = await present();
  // This route sets the switch in both directions, so switching off is refused too.
  service.settings.refusals = { '/tunnels/enable': 'RequiresVerifiedAccount' };
  await expect(tunnels.switchTunnel(tunnelId, false)).rejects.toThrow();
  expect(tunnels.getTunnelInfo(tunnelId)?.status).toBe('enabled');

  tunnels.setTunnelsAuthoritative([]); // as if the tunnel had not been listed yet
  // The cache now has no status for the tunnel, so the change must not send a guessed one. The
  // refusal for the enable route is still in force and would hit an attempt to set the switch.
  await tunnels.updateTunnelPort(tunnelId, 25700);
  expect(atService(tunnelId)).toMatchObject({ enabled: true, localPort: 25700 });
  // Ports end at 65535.
  await expect(tunnels.updateTunnelPort(tunnelId, 70_000)).rejects.toThrow('Invalid port number');
});

it('gives a server the port that the user sets for its tunnel, at once or at its next start', async () => {
  const tunnelId = await present();
  const serverPath = join(folder, 'ported');
  const file = join(serverPath, 'server.properties');
  mkdirSync(serverPath);
  writeFileSync(file, 'server-port=25600');
  await addServer('ported', { serverPath, tunnels: [{ tunnelId, mainJava: true }] });
  const change = (newPort: number) => page.ask('update-tunnel-port', { tunnelId, newPort });
  // The first entry comes from the server's file and is text, the second comes from the service
  // and is a number, as in ['25700', 25700].
  const ports = () => [
    /server-port=(\d+)/.exec(readFileSync(file, 'utf8'))?.[1],
    atService(tunnelId)?.localPort,
  ];
  expect(await change(25700)).toMatchObject({ success: true });
  expect(ports()).toEqual(['25700', 25700]);
  live.setCachedServerStatus({ serverId: 'ported', status: 'online' });
  // A running game keeps the port that it started with. The file therefore changes at once, while
  // the tunnel stays on 25700 and the answer names the server to restart.
  expect(await change(25800)).toMatchObject({ success: true, serverToRestart: 'ported' });
  expect(ports()).toEqual(['25800', 25700]);
  live.setCachedServerStatus({ serverId: 'ported', status: 'offline' });
  // The next start reads the port from the file and points the tunnel at 25800.
  await tunnels.openTunnels('ported');
  expect(ports()).toEqual(['25800', 25800]);

  // The port of a voice chat tunnel follows the settings of the voice chat, so the user cannot set
  // it. The cast is needed because the plugin record is incomplete.
  const voice = { tunnels: [{ tunnelId, mainVoiceChat: true }], selectedPlugins: [{ slug: 'voicechat' }] };
  await addServer('ported', voice as never);
  expect(await change(24500)).toMatchObject({ failure: { code: 'tunnelPortIsAutomatic' } });
});

it('opens tunnels exactly while their server runs', async () => {
  const tunnelId = await present();
  // Tunnels from present() are enabled; this one must be off, so that opening it has a visible
  // effect.
  await tunnels.switchTunnel(tunnelId, false);
  const shared = { tunnels: [{ tunnelId, mainJava: true }] };
  await addServer('one', shared);
  await addServer('copy', shared);
  await tunnels.openTunnels('one');
  // The server has no known properties, so the usual port of a vanilla server applies and replaces
  // 25600.
  expect(atService(tunnelId)).toMatchObject({ enabled: true, localPort: 25565 });
  expect(await tunnels.openTunnels('copy')).toEqual({
    failure: { code: 'tunnelBelongsToRunning', values: { server: 'one' } },
  });
  // The copy does not hold the tunnel, and closing covers only tunnels that a server holds or that
  // nobody holds.
  await tunnels.closeTunnels('copy');
  expect(atService(tunnelId)?.enabled).toBe(true);
  // After a restart the last change wins, however long the first one takes.
  service.behave({ route: 'POST /tunnels/enable', delayMs: 200, times: 1 });
  // The delayed request is the one that switches off, as it is sent first. If both changes ran
  // side by side, it could take effect last and leave a running server without its tunnel.
  await Promise.all([tunnels.closeTunnels('one'), tunnels.openTunnels('one')]);
  expect(atService(tunnelId)?.enabled).toBe(true);
  await tunnels.closeTunnels('one');
  expect(atService(tunnelId)?.enabled).toBe(false);
});

it('creates a tunnel when a member hosts for the first time, and reports when that fails', async () => {
  await addServer('one');
  service.settings.refusals = { '/tunnels/create': 'AccountPortLimitReached' };
  expect(await tunnels.openHostTunnels('one')).toMatchObject({ failure: { code: 'hostWithoutTunnel' } });
  service.settings.refusals = {};
  expect(await tunnels.openHostTunnels('one')).toBeUndefined();
  const [link] = (await linksOf('one')) ?? [];
  expect(link).toMatchObject({ mainJava: true });
  expect(atService(link?.tunnelId ?? '')).toMatchObject({ enabled: true, localPort: 25565 });
  await tunnels.deleteTunnel(link?.tunnelId ?? '');
  // Only the first hosting creates a tunnel. After the user has deleted it, hosting again must
  // neither make a new one nor complain.
  expect(await tunnels.openHostTunnels('one')).toBeUndefined();
  expect(account.tunnels).toEqual([]);
});

it('tries again to create the tunnels that a hosted world lacks, and replaces lost ones', async () => {
  const voiceChat = { ...geyser, id: 'v', name: 'Simple Voice Chat', slug: 'simple-voice-chat' };
  await addServer('one', { serverType: 'fabric', required_mods: [geyser, voiceChat] });
  const reason = async () => (await list.getServerRecord('one'))?.missingTunnels?.reason.code;
  const kinds = () => account.tunnels.map(({ kind }) => kind);
  // Leaves room for the Java tunnel, which uses TCP, but for neither the Bedrock nor the voice
  // chat tunnel. One missing kind must not prevent the others.
  account.allowed.udp = 0;
  expect(await tunnels.openHostTunnels('one')).toEqual({ failure: { code: 'tunnelsAllUsed', values: {} } });
  expect([await reason(), kinds()]).toEqual(['tunnelsAllUsed', ['minecraft-java']]);
  account.allowed.udp = 4;
  expect(await tunnels.openHostTunnels('one')).toBeUndefined();
  // In the order of creation, which the comparison below relies on.
  const all = ['minecraft-java', 'nethernet', 'mc-simple-voice-chat'];
  expect([await reason(), kinds()]).toEqual([undefined, all]);

  // Removes the first entry, the Java tunnel. The refresh alone must notice this and store the
  // reason with the server.
  account.tunnels.shift(); // deleted on the service's website
  await tunnels.fetchAgentData();
  expect(await reason()).toBe('serverTunnelGone');
  expect(await tunnels.openHostTunnels('one')).toBeUndefined();
  // The replacement is added at the end of the account's list, so both sides are sorted before
  // comparing.
  expect([await reason(), kinds().toSorted()]).toEqual([undefined, all.toSorted()]);
});

// Each row has a name, a change by hand and the state expected afterwards. The tunnel starts
// closed on 25600, and the waiting opening wants it enabled on 25565. Switching on must keep the
// waiting port 25565, a new port must keep the waiting switch, and switching off must win over the
// opening.
it.each([
  ['switched on', (id: string) => tunnels.switchTunnel(id, true), { localPort: 25565, enabled: true }],
  [
    'pointed elsewhere',
    (id: string) => tunnels.updateTunnelPort(id, 25700),
    { localPort: 25700, enabled: true },
  ],
  ['switched off', (id: string) => tunnels.switchTunnel(id, false), { enabled: false }],
])('applies all changes to a tunnel that waits to be opened and is %s by hand', async (_, change, state) => {
  const tunnelId = await present();
  await tunnels.switchTunnel(tunnelId, false);
  await addServer('one', { tunnels: [{ tunnelId, mainJava: true }] });
  service.behave({ refuse: 503 });
  // The service is down, so the opening stays in the background as a waiting change, which the
  // change by hand then has to be combined with.
  expect(await tunnels.openTunnels('one')).toMatchObject({ code: 'onlyInYourNetwork' });
  service.behave();
  await change(tunnelId);
  expect(atService(tunnelId)).toMatchObject(state);
});

it('reports a missing tunnel only if players joined through it, and removes it from servers', async () => {
  const tunnelId = await present();
  // The second tunnel does not exist at the service. It is only for voice chat, so the owner gets
  // no notice, but its link is removed all the same.
  const [main, voice] = [
    { tunnelId, mainJava: true },
    { tunnelId: 'deleted', mainVoiceChat: true },
  ];
  await addServer('one', { tunnels: [main, voice] });
  expect(await tunnels.openTunnels('one')).toBeUndefined();
  expect(await linksOf('one')).toEqual([main]);

  account.tunnels.length = 0; // deleted on the service's website
  expect(await tunnels.openTunnels('one')).toMatchObject({ failure: { code: 'serverTunnelGone' } });
  expect(await linksOf('one')).toEqual([]);
  await addServer('two', { tunnels: [main] });
  // Here no server start is involved: a refresh by itself finds that the linked tunnel is missing
  // and asks the service about it.
  await tunnels.fetchAgentData();
  expect(await linksOf('two')).toEqual([]);
});

it('switches off outdated tunnels for Bedrock players at each start', async () => {
  const tunnelId = await present();
  // Makes the tunnel a plain UDP one at the service, which players cannot use to reach Geyser; the
  // refresh then brings the new kind into the cache.
  Object.assign(atService(tunnelId) ?? {}, { kind: 'minecraft-bedrock', portType: 'udp' });
  await tunnels.fetchAgentData();
  const tunnelLinks = [{ tunnelId, mainBedrock: true }];
  await addServer('one', { serverType: 'fabric', required_mods: [geyser], tunnels: tunnelLinks });
  // The two starts take different paths. The first finds mainBedrock set, closes the tunnel and
  // clears the mark. The second has nothing left to retire, and must still leave the outdated
  // tunnel closed.
  for (const _start of [1, 2]) {
    await tunnels.openTunnels('one');
    // The retired tunnel is switched off in the background, so openTunnels may return before the
    // service knows.
    await tunnels.waitForClosedTunnels();
    expect(atService(tunnelId)?.enabled).toBe(false);
    await tunnels.closeTunnels('one');
  }
  expect(await linksOf('one')).toEqual([{ tunnelId, mainBedrock: false }]);
});

it('deletes the tunnels of a deleted server, except those that a copy uses', async () => {
  const [own, shared] = [await present(), await present('shared')];
  // These two functions of the runtime are enough for the deletions here. The registration stays
  // in place for the tests that follow.
  list.registerServerListHandlers({
    isServerActive: () => false,
    stopWatchersAsync: async () => {},
  } as Partial<ServerRuntime> as ServerRuntime);
  await addServer('one', { tunnels: [{ tunnelId: own }, { tunnelId: shared }] });
  await addServer('copy', { tunnels: [{ tunnelId: shared }] });
  expect(await list.removeServerByIdMain('one')).toEqual({ success: true });
  // The server is gone at once, while its own tunnel is deleted in the background. The shared one
  // stays because the copy still links to it.
  await vi.waitFor(() => expect(account.tunnels.map(({ id }) => id)).toEqual([shared]));
});

it('deletes the tunnels of a deleted server later if the service does not answer, even in the next run', async () => {
  const [later, next] = [await present(), await present()];
  await addServer('one', { tunnels: [{ tunnelId: later }] });
  await addServer('two', { tunnels: [{ tunnelId: next }] });
  service.behave({ refuse: 'connection' });
  expect(await list.removeServerByIdMain('one')).toEqual({ success: true });
  service.behave();
  // The application has to try again by itself after the service returns, and up to 15 seconds are
  // allowed for its pauses.
  await vi.waitFor(() => expect(account.tunnels.map(({ id }) => id)).toEqual([next]), 15_000);

  service.behave({ refuse: 'connection' });
  service.requests.length = 0;
  expect(await list.removeServerByIdMain('two')).toEqual({ success: true });
  // Waits until the deletion has been attempted, so that the first run ends with unfinished work
  // that only the next run can complete.
  await vi.waitFor(() => expect(service.requests).not.toEqual([]));
  await startAnotherRun();
  expect(account.tunnels).toEqual([]);
});

/** Starts a server that players can join. */
async function runServer(id: string, port: number, fields: Partial<StoredServer> = {}): Promise<void> {
  const serverPath = join(folder, id);
  mkdirSync(serverPath, { recursive: true });
  writeFileSync(join(serverPath, 'server.properties'), `server-port=${port}\n`);
  await addServer(id, { serverPath, ...fields });
  // Loads the file into the cache, from which the port for the tunnels is taken. The tunnels are
  // not opened here; tests call openTunnels when they need it.
  await properties.refreshServerProperties({ id, serverPath });
  live.setCachedServerStatus({ serverId: id, status: 'online' });
}
const stopServer = async (id: string, how: 'stopped' | 'crashed' = 'stopped') => {
  live.setCachedServerStatus({ serverId: id, status: 'stopping' });
  // Closing begins while the server is stopping, but is awaited only after the status is offline.
  // How the server ended matters too: running copies get its tunnels after 'stopped', not after
  // 'crashed'.
  const closed = tunnels.closeTunnels(id);
  live.setCachedServerStatus({ serverId: id, status: 'offline', lastEnd: { how, at: 0 } });
  await closed;
};

it('closes all tunnels of a stopped server, and opens them when it starts', async () => {
  await addServer('one');
  const unowned = await present();
  const made = await page.ask('create-tunnel', { serverId: 'one', tunnelType: 'minecraft-java' });
  expect(made).toMatchObject({ success: true });
  expect(await page.ask('link-tunnel', { serverId: 'one', tunnelId: unowned })).toEqual({ success: true });
  // The server does not run, so the new tunnel is closed, and so is the linked one, which was open
  // before.
  expect(account.tunnels).toMatchObject([{ enabled: false }, { enabled: false }]);
  // Only the first Java tunnel becomes the main one; the second is linked without that mark.
  expect(await linksOf('one')).toMatchObject([{ mainJava: true }, { tunnelId: unowned, mainJava: false }]);
  await tunnels.openTunnels('one');
  expect(account.tunnels).toMatchObject([{ enabled: true }, { enabled: true }]);
  await tunnels.closeTunnels('one');
});

it('points new tunnels at the ports of a running server, and opens them if the server starts meanwhile', async () => {
  // No settings of a started Geyser are recorded, so the Bedrock tunnel falls back to this port.
  const crossplay = { serverType: 'fabric', required_mods: [geyser], bedrockPort: 19140 } as const;
  await runServer('one', 25580, crossplay);
  const add = (serverId: string, tunnelType: string) => page.ask('create-tunnel', { serverId, tunnelType });
  await add('one', 'minecraft-java');
  await add('one', 'nethernet');
  const places = () => account.tunnels.map(({ localPort, enabled }) => [localPort, enabled]);
  // 25580 comes from the server's properties and 19140 from bedrockPort.
  expect(places()).toEqual([
    [25580, true],
    [19140, true],
  ]);
  expect(await linksOf('one')).toMatchObject([{ mainJava: true }, { mainBedrock: true }]);
  await stopServer('one');
  expect(places()).toEqual([
    [25580, false],
    [19140, false],
  ]);

  await addServer('two');
  const adding = add('two', 'minecraft-java');
  // Two tunnels belong to the first server. The third shows that the creation is under way, and
  // the server now starts in the middle of it.
  await vi.waitFor(() => expect(account.tunnels).toHaveLength(3));
  await runServer('two', 25590);
  await tunnels.openTunnels('two');
  await adding;
  // The tunnel was requested for a stopped server, yet it has to end up open and on the port of
  // the server that started meanwhile.
  expect(places()[2]).toEqual([25590, true]);
  await stopServer('two');
});

it('gives no tunnel to a server whose settings do not allow one', async () => {
  const serverPath = join(folder, 'phones');
  mkdirSync(serverPath, { recursive: true });
  writeFileSync(join(serverPath, 'server.properties'), 'server-port=19132\ntransport=nethernet\n');
  await addServer('phones', { serverPath, serverType: 'bedrock' });
  await properties.refreshServerProperties({ id: 'phones', serverPath });
  const tunnelId = await present();
  const refused = { success: false, failure: { code: 'tunnelNotForBedrockServer' } };
  const wanted = { serverId: 'phones', tunnelType: 'minecraft-bedrock' };
  expect(await page.ask('create-tunnel', wanted)).toMatchObject(refused);
  expect(await page.ask('link-tunnel', { serverId: 'phones', tunnelId })).toMatchObject(refused);
  // Only the tunnel from present() is there, so the request was refused before anything was
  // created.
  expect(account.tunnels.map(({ id }) => id)).toEqual([tunnelId]);
  expect((await linksOf('phones')) ?? []).toEqual([]);
});

it('moves a tunnel between running servers at once, or keeps it and reports why', async () => {
  const tunnelId = await present();
  await runServer('one', 25581, { tunnels: [{ tunnelId, mainJava: true }] });
  await runServer('two', 25582);
  await tunnels.openTunnels('one');
  // Pointing the tunnel at the other server's port fails, so neither the links nor the port may
  // change.
  service.settings.refusals = { '/tunnels/update': 'RequiresVerifiedAccount' };
  expect(await page.ask('link-tunnel', { serverId: 'two', tunnelId })).toMatchObject({
    success: false,
    failure: { code: 'tunnelsNeedVerifiedEmail' },
  });
  // The second server has never had a link, hence undefined and not an empty list.
  expect([await linksOf('one'), await linksOf('two')]).toMatchObject([[{ tunnelId }], undefined]);
  expect(atService(tunnelId)?.localPort).toBe(25581);

  service.settings.refusals = {};
  expect(await page.ask('link-tunnel', { serverId: 'two', tunnelId })).toEqual({ success: true });
  expect([await linksOf('one'), await linksOf('two')]).toMatchObject([[], [{ tunnelId, mainJava: true }]]);
  // The tunnel now belongs to the second server, so stopping its former owner must not close it.
  await stopServer('one');
  expect(atService(tunnelId)).toMatchObject({ localPort: 25582, enabled: true });
  await stopServer('two');
  expect(atService(tunnelId)?.enabled).toBe(false);
});

it('lets a copy use the tunnel only while the original is stopped', async () => {
  const tunnelId = await present();
  // Both servers have the same link. The one added first counts as the original, and it has
  // precedence.
  const shared = { tunnels: [{ tunnelId, mainJava: true }] };
  await runServer('one', 25583, shared);
  await runServer('copy', 25584, shared);
  await tunnels.openTunnels('one');
  await tunnels.openTunnels('copy');
  const openFor = () => tunnels.tunnelsSnapshot().tunnels.find((each) => each.tunnelId === tunnelId)?.openFor;
  expect(openFor()).toBe('one');
  // After a crash the tunnel is closed but not passed on to the running copy.
  await stopServer('one', 'crashed');
  expect(openFor()).toBeUndefined();
  await tunnels.openTunnels('one');
  await stopServer('one');
  expect(openFor()).toBe('copy');
  const [one, copy] = list.getServerListSnapshot();
  // The copy has its own address because it holds the tunnel now; the original has it because it
  // comes first in the list.
  expect([one, copy].map((server) => server && tunnels.hasOwnAddress(server))).toEqual([true, true]);
  // The copy is entered as holder at once, but the service hears of the change in the background.
  await vi.waitFor(() => expect(atService(tunnelId)).toMatchObject({ localPort: 25584, enabled: true }));
  await tunnels.openTunnels('one');
  expect(atService(tunnelId)).toMatchObject({ localPort: 25583, enabled: true });
  // The original has taken the tunnel back, so its address no longer leads to the copy. The two
  // records are older snapshots, which is enough, as the function looks up the holder itself.
  expect([one, copy].map((server) => server && tunnels.hasOwnAddress(server))).toEqual([true, false]);
  await stopServer('one');
  // Stopping the original has passed the tunnel to the copy once more, so it is closed for good
  // only here.
  await stopServer('copy');
  expect(openFor()).toBeUndefined();
  expect(atService(tunnelId)?.enabled).toBe(false);
});

it('leaves no tunnel after a cancelled creation', async () => {
  await addServer('one');
  service.settings.pollsUntilReady = 50;
  const wanted = { serverId: 'one', tunnelType: 'minecraft-java', creationId: 'mine' };
  const waiting = page.ask('create-tunnel', wanted);
  // Cancelling earlier would test nothing, as there would be no tunnel to leave behind.
  await vi.waitFor(() => expect(account.tunnels).toHaveLength(1));
  await page.ask('cancel-tunnel-creation', 'mine');
  expect(await waiting).toMatchObject({ success: false });
  await vi.waitFor(() => expect(account.tunnels).toEqual([]));
  expect(await linksOf('one')).toBeUndefined();
});

it('closes tunnels that an earlier run left open, except those that belong to no server', async () => {
  const [left, own] = [await present(), await present('mine')];
  await addServer('one', { tunnels: [{ tunnelId: left, mainJava: true }] });
  await tunnels.closeStaleTunnels();
  // The second tunnel is linked to no server, so it may serve something else and is left open.
  expect([atService(left)?.enabled, atService(own)?.enabled]).toEqual([false, true]);
});

it('creates the tunnels of a new server, even if there is none for Bedrock players', async () => {
  await addServer('one', { serverType: 'fabric', required_mods: [geyser], bedrockPort: 19140 });
  // The given port is for the game. The Bedrock tunnel gets the server's bedrockPort instead, as
  // the next comparison shows.
  expect(await tunnels.provideTunnels('one', { port: 25610 }, signal)).toEqual({ missing: undefined });
  expect(account.tunnels.map(({ kind, localPort }) => [kind, localPort])).toEqual([
    ['minecraft-java', 25610],
    ['nethernet', 19140],
  ]);
  const [first, second] = account.tunnels.map(({ id }) => id);
  expect(await linksOf('one')).toEqual([
    { tunnelId: first, mainJava: true, mainBedrock: false },
    { tunnelId: second, mainJava: false, mainBedrock: true },
  ]);
  // The address is written to the server's record in the background.
  await vi.waitFor(async () =>
    expect((await list.getServerRecord('one'))?.server_url).toMatch(/^tunnel-.+\.localhost:\d+$/),
  );

  // This also replaces the account, so account.tunnels starts empty again.
  await link('free');
  await addServer('two', { serverType: 'fabric', required_mods: [geyser] });
  const { missing } = await tunnels.provideTunnels('two', { port: 25611 }, signal);
  // The Bedrock tunnel fails for lack of the larger plan. The error is returned and not thrown,
  // and the Java tunnel is kept.
  expect(api.classifyPlayitError(missing).failure.code).toBe('tunnelsNeedPremium');
  expect(await linksOf('two')).toMatchObject([{ mainJava: true }]);
  await tunnels.provideTunnels('two', { port: 25611 }, signal); // a second attempt
  // The second attempt reuses the linked Java tunnel instead of creating another.
  expect(account.tunnels).toHaveLength(1);
});

it('moves a chosen tunnel to another server, and keeps it there if a second one cannot be created', async () => {
  const picked = await present();
  await addServer('former', { tunnels: [{ tunnelId: picked, mainJava: true }] });
  await addServer('next', { serverType: 'fabric' });
  const wanted = { port: 25620, selection: { javaTunnelId: picked, bedrockTunnelId: 'gone' } };
  service.settings.refusals = { '/tunnels/update': 'Odd' };
  // The tunnel cannot be pointed at port 25620, so the whole call fails and the former server
  // keeps its link. Below, 25600 is the port that present() gave the tunnel.
  await expect(tunnels.provideTunnels('next', wanted, signal)).rejects.toThrow();
  service.settings.refusals = {};
  expect(await linksOf('former')).toHaveLength(1);
  await vi.waitFor(() => expect(atService(picked)?.localPort).toBe(25600));

  // The selection may also be a single tunnel ID.
  await tunnels.provideTunnels('next', { port: 25620, selection: picked }, signal);
  expect([await linksOf('former'), await linksOf('next')]).toMatchObject([[], [{ tunnelId: picked }]]);
  expect(atService(picked)?.localPort).toBe(25620);
});

it('uses a chosen tunnel for Bedrock players when none for Java players can be created', async () => {
  const picked = await present();
  Object.assign(atService(picked) ?? {}, { kind: 'nethernet', portType: 'udp' });
  // Without this refresh the cache would still take the chosen tunnel for a Java one.
  await tunnels.fetchAgentData();
  await addServer('one', { serverType: 'fabric', required_mods: [geyser] });
  service.settings.refusals = { '/tunnels/create': 'AccountPortLimitReached' };
  const selection = { javaTunnelId: null, bedrockTunnelId: picked };
  const { missing } = await tunnels.provideTunnels('one', { port: 25565, selection }, signal);
  expect(tunnels.tunnelFailureOf(missing).code).toBe('tunnelsAllUsed');
  // The same error now gives another code, because it depends on the cached plan: tunnelsAllUsed
  // with premium, tunnelLimitReached without.
  tunnels.setTunnelGlobalMeta({ hasPremium: false }); // so that a larger plan is available
  expect(tunnels.tunnelFailureOf(missing).code).toBe('tunnelLimitReached');
  expect(await linksOf('one')).toMatchObject([{ tunnelId: picked, mainBedrock: true }]);
});

it('reports the missing program at once when the service waits for its agent', async () => {
  account.hasConnected = false;
  tunnels.setTunnelGlobalMeta({ agentFailure: { code: 'tunnelProgramMissing', values: { tried: 'bin' } } });
  const begun = performance.now();
  const answer = await tunnels.createAndPollForTunnelDetails({
    tunnelType: 'minecraft-java',
    localPort: 25565,
  });
  // Cleared before the expectations, so that a failing one does not leave the failure in the
  // shared cache.
  tunnels.setTunnelGlobalMeta({ agentFailure: null });
  expect(answer).toMatchObject({ success: false, failure: { code: 'tunnelProgramMissing' } });
  // Shows that the creation did not wait for an agent that can never connect.
  expect(performance.now() - begun).toBeLessThan(5000);
});
