/*
 * Checks the functions that build the launcher's command line, and those that read what comes back
 * from the launcher and the operating system. Most tests are tables that compare plain input with
 * an exact result, so they start no game and touch no files. The argument tests join the results
 * into one string, which fixes the order of the options as well as their values. Only the output
 * test carries state from one step to the next.
 */
import { expect, it } from 'vitest';
import {
  defaultClientHeapFromModCount,
  fullLoaderVersion,
  heapFor,
  launcherArguments,
  loaderVersionOf,
  localAddressOf,
  parseJoinAddress,
  peerArguments,
} from './command-line';
import { parseCommands } from './game-processes';
import { LauncherOutput } from './launcher-output';
import { classifyClientError } from './report';

it("creates the launcher's command line for a signed-in player and for a guest", () => {
  const command = {
    gameVersion: '1.21.4',
    loader: 'fabric',
    loaderVersion: '0.16.9',
    instanceDir: '/i',
    peerArguments: [],
    ...defaultClientHeapFromModCount(0, 16_384),
  };
  // Zero mods give the base of 2560 MiB, well under 45% of 16384, and a quarter of that, 640, is
  // the starting heap.
  const account = { file: '/a.json', uuid: 'u-1' };
  const join = { host: '127.0.0.1', port: 25565 };
  expect(launcherArguments({ ...command, javaPath: '/java', account, join }).join(' ')).toBe(
    '--msa-db-file /a.json start fabric:1.21.4:0.16.9 --mc-dir /i --jvm /java -a -i u-1 ' +
      '--join-server 127.0.0.1 --join-server-port 25565 --jvm-arg=-Xmx2560M --jvm-arg=-Xms640M',
  );
  // This version already includes the game version, so the middle part stays empty and `forge::`
  // has two colons. Without a Java path, account or address, their options disappear entirely.
  const loaderVersion = '1.21.4-54.1.0';
  const forge = { ...command, loader: 'forge', loaderVersion, peerArguments: ['-Da=b'] };
  expect(launcherArguments(forge).join(' ')).toBe(
    'start forge::1.21.4-54.1.0 --mc-dir /i --jvm-arg=-Da=b --jvm-arg=-Xmx2560M --jvm-arg=-Xms640M --jvm-arg=-noverify',
  );
});

it.each([
  [undefined, '127.0.0.1', 25565],
  [{ 'server-ip': '', 'server-port': 25570 }, '127.0.0.1', 25570],
  [{ 'server-ip': '0.0.0.0', 'server-port': '25570' }, '127.0.0.1', 25570],
  [{ 'server-ip': '192.168.1.20', 'server-port': 25570 }, '192.168.1.20', 25570],
])('joins a local server with the properties %j at %s', (properties, host, port) => {
  expect(localAddressOf(properties)).toEqual({ host, port });
});

// The bare IPv6 address gets brackets so that a port can follow it. 99999 passes the five-digit
// pattern but exceeds 65535, which rejects the whole address and not just the port.
it.each([
  ['mc.example.org:25570', { host: 'mc.example.org', port: 25570 }],
  ['mc.example.org', { host: 'mc.example.org' }],
  ['2001:db8::7', { host: '[2001:db8::7]' }],
  ['[2001:db8::7]:25570', { host: '[2001:db8::7]', port: 25570 }],
  ['--mc-dir', undefined],
  ['a,-javaagent:x.jar', undefined],
  ['mc.example.org:99999', undefined],
])('parses the address %s as %j', (address, joined) => {
  expect(parseJoinAddress(address)).toEqual(joined);
});

it('passes only valid addresses of a friend to the game', () => {
  const peer = {
    port: '25565',
    ipv4: '1.2.3.4,-javaagent:x.jar',
    ICE_pwd: 'a+b/C4',
    ICE_port: '0',
    ipv6: null,
  };
  // The comma fails the IPv4 check, port 0 is out of range and null becomes empty text, so all
  // three are dropped without affecting the valid values.
  expect(peerArguments(peer, 'mc.example.org:7')).toEqual([
    '-Dp2p.local_port=25565',
    '-Dp2p.remote_pwd=a+b/C4',
    '-Dp2p.playit_addr=mc.example.org:7',
  ]);
  expect(peerArguments({}, undefined)).toEqual([]);
});

// With 400 mods, 2560 + 28 × 400 is cut to 12288, then 45% of 8192 lowers it to 3686. The default
// never falls below 2048, even when 45% of 4096 is less. A chosen 6000 ignores the computer's
// memory, and a minimum above the maximum is lowered to it.
it.each([
  [{}, 0, 16_384, 2560, 640],
  [{}, 400, 8192, 3686, 921],
  [{}, 30, 4096, 2048, 512],
  [{}, 400, 65_536, 12_288, 3072],
  [{ maxMemoryMb: 6000 }, 0, 4096, 6000, 1500],
  [{ maxMemoryMb: 1000, minMemoryMb: 4000 }, 0, 4096, 1000, 1000],
  [{ maxMemoryMb: Number.NaN }, 0, 4096, 2048, 512],
])(
  '%j with %i mods and %i MiB results in a maximum heap of %i and a minimum of %i',
  (own, mods, ram, max, min) => {
    expect(heapFor(own, mods, ram)).toEqual({ maxMemoryMb: max, minMemoryMb: min });
  },
);

// The primary loader wins over the first in the list. An id without a dash has no version, and a
// space makes one invalid, so it cannot add an option to the command line.
it.each([
  [{ mrpack: { dependencies: { 'fabric-loader': '0.16.9' } } }, 'fabric', '0.16.9'],
  [{ mrpack: { dependencies: { 'quilt-loader': '0.29' } } }, 'quilt', '0.29'],
  [
    { manifest: { minecraft: { modLoaders: [{ id: 'a-1' }, { id: 'fabric-0.15', primary: true }] } } },
    'fabric',
    '0.15',
  ],
  [{ manifest: { minecraft: { modLoaders: [{ id: 'fabric' }] } } }, 'fabric', undefined],
  [{ mrpack: { dependencies: { fabric: '0.16 --x' } } }, 'fabric', undefined],
  [{}, 'fabric', undefined],
])('%j requires this version of %s: %s', (records, loader, version) => {
  expect(loaderVersionOf(records, loader)).toBe(version);
});

// `as const` keeps the loader names literal, as the parameter type and the lookup in `known`
// require.
it.each([
  ['neoforge', '1.21.1', '21.1.77', '21.1.77'],
  ['neoforge', '1.21.1', undefined, '21.1.200'],
  ['neoforge', '1.21.1', '21.0.167', '21.1.200'], // of the previous version
  ['neoforge', '1.21.6', undefined, '21.6.20-beta'],
  ['neoforge', '26.1-snapshot-1', undefined, '26.1.0.0-alpha.3+snapshot-1'],
  ['neoforge', '1.20.1', '47.1.106', '1.20.1-47.1.106'],
  ['forge', '1.20.1', '1.20.1-47.2.0', '1.20.1-47.2.0'],
  ['forge', '1.20.1', '47.2.0', '1.20.1-47.2.0'],
  ['forge', '1.7.10', '10.13.4.1614', '1.7.10-10.13.4.1614-1.7.10'],
  ['forge', '1.19', undefined, undefined],
] as const)(
  'the full version of %s for %s, when %s is required, is %s',
  (loader, gameVersion, named, version) => {
    // The newest fitting version is 21.1.200 despite the later beta; betas count only when no
    // release fits, and 20 ranks above 9.
    const neoForge = ['21.0.167', '21.1.200', '21.1.201-beta', '21.6.9-beta', '21.6.20-beta'];
    const known = {
      neoforge: [...neoForge, '26.1.0.0-alpha.3+snapshot-1', '1.20.1-47.1.5', '1.20.1-47.1.106'],
      forge: ['1.20.1-47.2.0', '1.20.1-47.2.01', '1.20.1-47.4.10', '1.7.10-10.13.4.1614-1.7.10'],
    };
    expect(fullLoaderVersion(loader, gameVersion, named, known[loader])).toBe(version);
  },
);

it("splits the launcher's output into lines, progress and hidden secrets", () => {
  // The calls below depend on their order, because this object keeps unfinished text between them.
  const texts = new LauncherOutput(['old-token', 'M.C5+a/b==']);
  const take = (text: string) => texts.take(Buffer.from(text));
  expect([take('One\r\n\n'), texts.progress]).toEqual([['One'], '']);
  expect([take('\r\x1b[33m..\x1b[0m 1/9\r.. 2/9'), texts.progress]).toEqual([[], '.. 2/9']);
  expect([take('\r'), texts.progress]).toEqual([[], '.. 2/9']);
  expect([take('\rOK\nHal'), texts.progress]).toEqual([['OK'], '']);
  // `Hal` from the previous chunk is completed here. The three-part token and the password were
  // not passed to the constructor, yet both are hidden.
  expect(take('f old-token eyJh.eyJi.x_-y "-Dp2p.remote_pwd=a+b/C4"\n')).toEqual([
    'Half [hidden] [hidden] "-Dp2p.remote_pwd=[hidden]"',
  ]);
  expect(take('?token=M.C5%2Ba%2Fb%3D%3D&remote_pwd=a%2Bb%2FC4&x=1\n')).toEqual([
    '?token=[hidden]&remote_pwd=[hidden]&x=1',
  ]);
  // Unfinished text must be masked too, since it is shown as progress before its line ends.
  expect([take('\r-Dp2p.remote_pwd=a+'), texts.progress]).toEqual([[], '-Dp2p.remote_pwd=[hidden]']);
  expect(texts.finish()).toEqual(['-Dp2p.remote_pwd=[hidden]']);
});

it('finds the game among the processes whose command line contains its folder', () => {
  const folder = '/Users/a b/VezorIvarive/x (1)-client-instance';
  const listing = `  11 /Library/Java VM/bin/java -Xmx2G --gameDir ${folder}
  12 /usr/bin/vim ${folder}/options.txt
  13 /Applications/V.app/portablemc start fabric:1.21 --mc-dir ${folder}
  14 /Library/Java VM/bin/java -jar server.jar`;
  // The editor also has the folder in its command line, but only Java and the launcher count.
  expect(parseCommands(listing, folder)).toEqual([11, 13]);
});

it.each([
  [
    ['java.lang.OutOfMemoryError: Java heap space'],
    ['out_of_memory'],
    'java.lang.OutOfMemoryError: Java heap space',
  ],
  [['Failed to download library: Connection timed out'], ['network_error', 'download_error'], undefined],
  [['All is well with 10.0.0.7:25565'], ['unknown'], 'All is well with [REDACTED_IP]'],
])('classifies %j as %j', (lines, categories, matched) => {
  const found = classifyClientError(lines);
  expect(found.error_categories).toEqual(categories);
  // The network row leaves the matched line unchecked.
  if (matched) expect(found.error_matched_lines).toBe(matched);
});
