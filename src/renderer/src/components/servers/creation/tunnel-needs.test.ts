import { expect, it } from 'vitest';
import { withGeyserPlugins } from '#shared/rules/geyser-compatibility';
import { getInitialServerConfig } from '#shared/rules/wizard-config';
import { computePlayitLimits } from '../../network/limits/playit-limits';
import { missingTunnelText, needsTunnelLimitPrompt, tunnelNeedsOf } from './tunnel-needs';

const paper = { ...getInitialServerConfig('/servers'), serverType: 'paper' as const };
const crossplay = { ...paper, ...withGeyserPlugins(paper) };

it.each([
  ['a Java server', paper, [true, false]],
  ['a server for Java and Bedrock players', crossplay, [true, true]],
])(
  'for %s, the user is asked only if the account has no room for one of its tunnels',
  (_name, config, expected) => {
    const full = { allowed: 4, claimed: 4 };
    const asks = [{ tcpAlloc: full }, { udpAlloc: full }].map((meta) =>
      needsTunnelLimitPrompt(tunnelNeedsOf(config), computePlayitLimits([], meta)),
    );
    expect(asks).toEqual(expected);
  },
);

it.each([
  [[], 'serverStartup.onlyInYourNetwork'],
  [[{ tunnelId: 'java', mainJava: true }], 'serverStartup.bedrockOnlyInYourNetwork'],
  [[{ tunnelId: 'bedrock', mainBedrock: true }], 'serverStartup.javaOnlyInYourNetwork'],
])('names the players who cannot join a server with the tunnels %j', (tunnels, title) => {
  expect(missingTunnelText({ tunnels })).toBe(title);
});
