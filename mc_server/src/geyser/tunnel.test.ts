/*
 * Runs configureConnections and checkGeyserHealth against real files in a test folder, as a pair:
 * the first writes the configuration, the second must then find no issue for the same tunnel. The
 * `tunnel` argument has three meanings that the tests keep apart: an object with a token sets the
 * tunnel up, an empty or absent one changes nothing, and null returns to direct connections. The
 * steps within a test build on each other, since each reads the file that the previous one left.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { parse } from 'yaml';
import { messageOf } from '#node/errors';
import { services } from '#node/services';
import { put, setUpJars } from '../jars/testing/setup';
import { configureConnections } from './configuration';
import { checkGeyserHealth } from './health';

const setup = setUpJars();
const CONFIG = 'plugins/Geyser-Spigot/config.yml';
const PROVIDER = 'plugins/Geyser-Spigot/nethernet/provider-state/provider-state.json';
const TUNNEL = { token: 'secret of the tunnel' };

const read = () => readFileSync(join(setup.serverDir, CONFIG), 'utf8');
const issues = async (tunnel?: { token?: string } | null) =>
  (await checkGeyserHealth('paper', tunnel)).issues;

beforeEach(() => {
  // The port differs from the 25565 of the template, so a 25570 in the results can only come from
  // server.properties.
  put(setup.serverDir, { 'plugins/Geyser-Spigot.jar': '', 'server.properties': 'server-port=25570' });
});

test('behind a tunnel, players find Geyser through its service; without one they connect directly', async () => {
  put(setup.serverDir, {
    [CONFIG]: `# mine
bedrock:
  port: 25571 # first
  transport: raknet
  advertise-addresses: [ "198.51.100.1:1" ]
  signaling:
    # where
    advertise-addresses:
      - 198.51.100.1:1
    stun-discovery: true
motd: { primary-motd: Mine, secondary-motd: Another Geyser server. }
unknown: [ 1, 2 ]
`,
  });
  expect(await issues(TUNNEL)).toEqual(['wrong_mode', 'missing_token', 'wrong_advertise_address']);
  // No port is requested here, so 19132 replaces the 25571 of the file.
  expect(await configureConnections('paper', { tunnel: TUNNEL })).toBe(19132);
  expect(await checkGeyserHealth('paper', TUNNEL)).toMatchObject({
    healthy: true,
    currentTokenPresent: true,
  });
  // The health report says whether the token is present but must never carry the token itself.
  expect(JSON.stringify(await checkGeyserHealth('paper', TUNNEL))).not.toContain(TUNNEL.token);
  expect(parse(read())).toEqual({
    bedrock: {
      address: '0.0.0.0',
      port: 19132,
      transport: 'nethernet',
      'clone-remote-port': false,
      'webrtc-port': 0,
      signaling: {
        mode: 'nxs',
        'stun-discovery': true,
        nxs: { endpoint: services().tunnels.netherNetSignalling, token: TUNNEL.token },
      },
    },
    motd: {
      'primary-motd': 'Mine',
      'secondary-motd': 'Self host your own server today at vezorivarive.com',
    },
    remote: { port: 25570 },
    unknown: [1, 2],
  });
  // The port is edited in place: its comment and its position as first key survive, and new keys
  // such as `address` go to the end of the section.
  expect(read()).toMatch(/^# mine\nbedrock:\n {2}port: 19132 # first\n/);

  const tunnelled = read();
  // The service may have returned no token this time, or the tunnel is not known yet.
  await configureConnections('paper', { tunnel: {} });
  await configureConnections('paper', {});
  expect(read()).toBe(tunnelled);
  // Without a token there is nothing to compare, so the empty tunnel reports no issue, while a
  // token other than the stored one counts as missing.
  expect([await issues({}), await issues({ token: 'another' })]).toEqual([[], ['missing_token']]);

  expect(await configureConnections('paper', { tunnel: null, port: 19140 })).toBe(19140);
  expect(parse(read()).bedrock).toMatchObject({ port: 19140, signaling: { mode: 'builtin' } });
  expect([await issues(null), await issues(TUNNEL)]).toEqual([[], ['wrong_mode']]);

  // Only the digest of our own token was noted, so a file with a different token belongs to the
  // user, and null must leave it untouched.
  const own = tunnelled.replace(TUNNEL.token, 'of the user');
  put(setup.serverDir, { [CONFIG]: own });
  await configureConnections('paper', { tunnel: null });
  expect(read()).toBe(own);
});

// Each row changes at most one value of a state that otherwise matches the tunnel, so a failure
// points to a single comparison in clearStaleProvider.
test.each([
  ['the same tunnel and service', {}, true],
  ['another tunnel', { token: 'former' }, false],
  ['another service', { endpoint: 'https://other.example' }, false],
  ['a note of another service', { provider: 'https://other.example' }, false],
])("Geyser's registration is kept only with %s", async (_, former, stays) => {
  const service = services().tunnels.netherNetSignalling;
  // The later spread wins, so `former` overrides the matching defaults. `provider` is split off
  // because it belongs in Geyser's state file, the rest in the configuration.
  const { provider, ...noted } = { endpoint: service, provider: service, ...TUNNEL, ...former };
  const nxs = JSON.stringify(noted);
  put(setup.serverDir, {
    [CONFIG]: `bedrock: { transport: nethernet, signaling: { mode: nxs, nxs: ${nxs} } }\n`,
    [PROVIDER]: JSON.stringify({ provider }),
  });
  // The health check notices only a differing provider. In the rows with another token or endpoint
  // the registration is stale too, but only the old configuration shows it, which is why it is
  // compared before being overwritten.
  expect((await issues(TUNNEL)).includes('wrong_provider_state')).toBe(provider !== service);
  await configureConnections('paper', { tunnel: TUNNEL });
  expect(existsSync(join(setup.serverDir, PROVIDER))).toBe(stays);
  expect(await issues(TUNNEL)).toEqual([]);
});

test('a missing file is created, and an invalid one stays unchanged without its secrets in the error', async () => {
  expect([await issues(null), await issues(TUNNEL)]).toEqual([[], ['config_missing']]);
  put(setup.serverDir, { 'plugins/floodgate-spigot.jar': '' });
  await configureConnections('paper', { tunnel: TUNNEL });
  expect(parse(read())).toMatchObject({
    remote: { port: 25570, 'auth-type': 'floodgate' },
    'config-version': 7,
  });
  expect(await issues(TUNNEL)).toEqual([]);

  // The quote before the token never closes, so a parser message that cites the faulty text would
  // reveal the secret.
  const broken = `bedrock:\n  signaling:\n    nxs: { token: "${TUNNEL.token}\n  port: 1\n`;
  put(setup.serverDir, { [CONFIG]: broken });
  // Success becomes an empty text, which fails the next expectation.
  const message = await configureConnections('paper', { tunnel: TUNNEL }).then(() => '', messageOf);
  expect(message).toMatch(/config\.yml cannot be read: look at line \d/);
  expect(message).not.toContain('secret');
  expect(read()).toBe(broken);
  expect(await issues(TUNNEL)).toEqual(['wrong_mode', 'missing_token', 'wrong_advertise_address']);
});
