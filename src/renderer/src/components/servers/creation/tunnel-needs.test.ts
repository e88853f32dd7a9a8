import { expect, it } from 'vitest';
import { withGeyserPlugins } from '#shared/rules/geyser-compatibility';
import { getInitialServerConfig } from '#shared/rules/wizard-config';
import { computePlayitLimits } from '../../network/limits/playit-limits';
import { missingPlayerTunnels, missingTunnelsOf, playersWithoutRoom, tunnelNeedsOf } from './tunnel-needs';

const paper = { ...getInitialServerConfig('/servers'), serverType: 'paper' as const };
const crossplay = { ...paper, ...withGeyserPlugins(paper) };

it.each([
  ['a Java server', paper, [['java'], []]],
  ['a server for Java and Bedrock players', crossplay, [['java'], ['bedrock']]],
])(
  'for %s, the user is asked only about players without room for their tunnel',
  (_name, config, expected) => {
    const full = { allowed: 4, claimed: 4 };
    const asks = [{ tcpAlloc: full }, { udpAlloc: full }].map((meta) =>
      playersWithoutRoom(tunnelNeedsOf(config), computePlayitLimits([], meta)),
    );
    expect(asks).toEqual(expected);
  },
);

const reason = { code: 'tunnelLimitReached', values: {} } as const;
const account = { agentId: 'one', hasPremium: false };
const [java, bedrock, voice] = [{ mainJava: true }, { mainBedrock: true }, { mainVoiceChat: true }];
const other = {};

it.each([
  ['geyser', [], 'onlyInYourNetwork', ['java', 'bedrock']],
  ['geyser', [java], 'bedrockOnlyInYourNetwork', ['bedrock']],
  ['geyser', [bedrock], 'javaOnlyInYourNetwork', ['java']],
  ['geyser', [java, bedrock], undefined, []],
  ['geyser', [other], 'mainTunnelMissing', ['java', 'bedrock']],
  ['geyser', [other, bedrock], 'mainTunnelMissing', ['java']],
  ['geyser', [other, java], 'bedrockOnlyInYourNetwork', ['bedrock']],
  ['simple-voice-chat', [java], 'voiceOnlyInYourNetwork', []],
  ['simple-voice-chat', [voice], 'onlyInYourNetwork', ['java']],
  ['simple-voice-chat', [java, voice], undefined, []],
] as const)(
  'names what is missing on a server with %s and the tunnels %j, and asks only for that',
  (slug, flags, title, players) => {
    const plugin = { slug, name: slug, projectId: slug, fileName: `${slug}.jar`, versionId: '' };
    const selectedPlugins = [{ ...plugin, pluginSource: 'custom' }] as const;
    const tunnels = flags.map((flag, index) => ({ tunnelId: String(index), ...flag }));
    const missingTunnels = { reason, ...account };
    const about = { id: 'one', name: 'One', serverType: 'paper' } as const;
    const server = { ...about, selectedPlugins, tunnels, missingTunnels };
    const missing = title && { title: `serverStartup.${title}`, reason };
    expect(missingTunnelsOf(server, account)).toEqual(missing);
    expect(missingTunnelsOf({ ...server, missingTunnels: undefined }, account)).toBeUndefined();
    expect(missingPlayerTunnels(server)).toEqual(players);
  },
);

it.each([
  ['the same account', account, 'tunnelLimitReached'],
  ['an account that is still being read', { agentId: 'two' }, 'tunnelLimitReached'],
  ['another account', { agentId: 'two', hasPremium: false }, 'tunnelAccountChanged'],
  ['a larger plan', { ...account, hasPremium: true }, 'tunnelAccountChanged'],
])('names the refusal of the service only while it applies: %s', (_name, now, code) => {
  const server = { id: 'one', name: 'One', missingTunnels: { reason, ...account } };
  expect(missingTunnelsOf(server, now)?.reason.code).toBe(code);
});
