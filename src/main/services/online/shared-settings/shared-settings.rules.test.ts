/*
 * Checks the rules by which settings are compared, shared and copied between members, calling the
 * functions directly with literal values. The first tests cover the comparison of agreed, local
 * and row values. Later groups cover the file formats, the commands for player lists, scheduled
 * tasks, metadata and the columns of a server's row. Many cases pair a usable value with a broken
 * one, because input from a row has to be ignored without disturbing what is already here.
 */
import { describe, expect, it } from 'vitest';
import { parseMultihostPrepareMetadata } from '#shared/rules/prepare-metadata';
import type { ScheduledTask } from '#shared/rules/scheduled-tasks';
import type { ServerRecord } from '#shared/types/server-record';
import { agreedValues, compare, syncActionFor } from './compare-settings';
import { listCommands } from './local-files';
import { changeOfMetadata, encodePrepareMetadataFromLocalServer } from './prepare-metadata';
import { isNewer, onlinePlayersIn } from './properties-rows';
import { applyScheduledTasks } from './scheduled-tasks';
import { SERVER_CONFIG_FILES, shareableText } from './settings-files';
import { changesOfRow } from './shared-record';

const none = undefined;

// The side that moved away from the agreed value wins, and a removal counts as a move. If both
// moved to different values, the row wins, as in `a`, `b`, `c`. Without an agreed value, a value
// on one side is copied to the other, and the row wins again if they differ.
it.each([
  // agreed, here, row
  ['a', 'a', 'a', 'nothing'],
  ['a', 'b', 'a', 'push'],
  ['a', 'a', 'b', 'apply'],
  ['a', 'b', 'b', 'nothing'],
  ['a', 'b', 'c', 'apply'],
  ['a', none, 'a', 'push'],
  ['a', 'a', none, 'apply'],
  ['a', none, none, 'nothing'],
  ['a', none, 'b', 'apply'],
  [none, 'a', none, 'push'],
  [none, none, 'a', 'apply'],
  [none, 'a', 'b', 'apply'],
])('agreed on %s, with %s here and %s in the row: %s', (agreed, here, row, action) => {
  expect(syncActionFor(agreed, here, row)).toBe(action);
});

// `mine` changed here and is pushed, while `theirs` changed in the row and is applied. Both keep
// the agreed value 1 until the copy is made. `same` moved to 2 on both sides, so 2 becomes the
// agreed value, and `gone` is dropped because neither side has it.
it('records common values, and the last common ones for differing entries', () => {
  const [agreed, here, row] = [
    { same: '1', mine: '1', theirs: '1', gone: '1' },
    { same: '2', mine: '2', theirs: '1' },
    { same: '2', mine: '1', theirs: '2' },
  ].map((values) => new Map(Object.entries(values))) as [
    Map<string, string>,
    Map<string, string>,
    Map<string, string>,
  ];
  expect(compare(agreed, here, row)).toEqual({ push: new Set(['mine']), apply: new Set(['theirs']) });
  expect(Object.fromEntries(agreedValues(agreed, here, row))).toEqual({ same: '2', mine: '1', theirs: '1' });
});

it('orders rows by the exact times of the backend', () => {
  // The last two times lie within the same millisecond, so the precision of a JavaScript `Date` is
  // not enough to order them.
  const times = [
    '2027-01-01T10:00:00.12+00:00',
    '2027-01-01T10:00:00.123+00:00',
    '2027-01-01T10:00:00.1231+00:00',
  ];
  // After the slice, `times[index]` is the time just before `time`, so each pair is of neighbours.
  expect(times.slice(1).map((time, index) => isNewer(time, times[index] ?? ''))).toEqual([true, true]);
  expect(isNewer(times[0] ?? '', times[0] ?? '')).toBe(false);
});

describe('files', () => {
  it('ignores a list that would take seconds to read, or could not be written again', () => {
    const { read } = SERVER_CONFIG_FILES['ops.json'].form;
    const players = Array.from({ length: 5000 }, (_, index) => ({
      uuid: `id of player ${index}`,
      name: `${index}`,
    }));
    expect(read(JSON.stringify(players))?.size).toBe(5000);
    // A single entry with a name, whose level is nested 9000 deep. At about 218,000 characters it
    // is far shorter than the other two texts, so it tests more than sheer length.
    const nested = `[{"name":"${'x'.repeat(200_000)}","level":${'['.repeat(9000)}${']'.repeat(9000)}}]`;
    for (const text of [
      `${'['.repeat(900_000)}${']'.repeat(900_000)}`,
      `[${'{},'.repeat(600_000)}{}]`,
      nested,
    ])
      expect(read(text)).toBeUndefined();
  });

  const { form } = SERVER_CONFIG_FILES['server.properties'];

  it('copies single properties, and never shares secrets and ports', () => {
    const mine = '#Mine\nrcon.password=mine\nserver-port=1\nmotd=Old\nlevel-name=1.20\n';
    const theirs = 'motd=New\nrcon.password=theirs\nserver-port=2\npvp=false';
    expect([...(form.read(theirs) ?? [])]).toEqual([
      ['motd', 'New'],
      ['pvp', 'false'],
    ]);
    expect(form.read(mine)?.get('level-name')).toBe('1.20');
    // The named entries of the first text replace those of the second: `motd` is changed in place,
    // `pvp` is added at the end, and `gamemode` is removed because the source lacks it. The
    // comment stays.
    expect(
      form.copyEntries(theirs, '#Kept\nmotd=Old\ngamemode=x', new Set(['motd', 'pvp', 'gamemode'])),
    ).toBe('#Kept\nmotd=New\npvp=false');
    // Naming `rcon.password` does not get it copied, and the password and port of the target are
    // dropped from the result as well.
    expect(form.copyEntries(mine, theirs, new Set(['rcon.password', 'motd']))).toBe('motd=Old\npvp=false');
    expect(shareableText('server.properties', mine)).toBe('#Mine\nmotd=Old\nlevel-name=1.20');
    // The same secret in several spellings: with a colon, with an escaped dot, in a comment and
    // with its key continued on a second line. A carriage return also ends a line here. A filter
    // that looked for `rcon.password=` at the start of a line would miss most of them.
    const secrets = 'rcon.password: a\rrcon\\.password=b\n#rcon.password=c\nrcon.\\\n  password=d\npvp: true';
    expect(shareableText('server.properties', secrets)).toBe('pvp: true');
    // A value continued on the next line is replaced as a whole. Copying line by line would leave
    // ` 2` behind.
    expect(form.copyEntries('motd=a\\\n b', 'motd=1\\\n 2\npvp=true', new Set(['motd']))).toBe(
      'motd=a\\\n b\npvp=true',
    );
  });

  // Undefined means that nothing is shared, which differs from sharing an empty list. The cases
  // include a list that was cut off while being written and an object where a list belongs.
  it.each([
    ['server.properties', ''],
    ['server.properties', '#Nothing but a comment'],
    ['whitelist.json', ''],
    ['whitelist.json', '[{"name":"Bo"'],
    ['scheduled-tasks.json', '{}'],
  ] as const)('does not share an invalid %s: %j', (key, text) => {
    expect(shareableText(key, text)).toBeUndefined();
  });

  // `expiresOn` is not part of the comparison, so a new date alone does not count as a change.
  it('compares lists by their players, whatever their format', () => {
    const { form: list } = SERVER_CONFIG_FILES['usercache.json'];
    const one = list.read('[{"uuid":"1","name":"Bo","expiresOn":"today"}]');
    expect(one).toEqual(list.read('[\n  {"name": "Bo", "uuid": "1", "expiresOn": "later"}]'));
    // Player 1 is named but missing from the source, so it is removed, and 2 is added at the end.
    // Player 3 is not named and is not copied, and 4 stays for the same reason.
    expect(
      list.copyEntries('[{"uuid":"2"},{"uuid":"3"}]', '[{"uuid":"1"},{"uuid":"4"}]', new Set(['1', '2'])),
    ).toBe('[{"uuid":"4"},{"uuid":"2"}]');
  });

  it('makes commands to add and remove players, and skips invalid names', () => {
    const rows = (...given: readonly object[]) => JSON.stringify(given);
    const here = rows({ uuid: '1', name: 'Bo' }, { uuid: '2', name: 'Ann', reason: 'x' });
    const row = rows(
      { uuid: '2', name: 'Ann', reason: 'y' },
      { uuid: '3', name: 'Cy', reason: 'rude\nstop' },
      { uuid: '4', name: 'Di\nstop' },
    );
    // The names are lower-case keys, while the commands use the spelling of the entries. Ann is on
    // both lists, so her new reason leads to no command. The line break in Cy's reason becomes a
    // space, which keeps the text to one command, and Di is skipped because the break is in the
    // name itself.
    const names = new Set(['bo', 'ann', 'cy', 'di\nstop']);
    expect(listCommands('banned-players.json', here, row, names)).toEqual(['pardon Bo', 'ban Cy rude stop']);
    const addresses = rows({ ip: '10.0.0.1' }, { ip: '1 stop' });
    expect(listCommands('banned-ips.json', '[]', addresses, new Set(['10.0.0.1', '1 stop']))).toEqual([
      'ban-ip 10.0.0.1',
    ]);
  });
});

it('switches off new and changed tasks of other members', () => {
  const task = (id: string, changes: Partial<ScheduledTask> = {}): ScheduledTask => ({
    id,
    name: id,
    commands: '/say hi',
    enabled: true,
    repeatType: 'daily',
    time: '10:00:00',
    ...changes,
  });
  // `mine` is not among the names below and must survive untouched, while `gone` is named but no
  // longer comes in, so it is removed.
  const present = [task('same', { nextRun: 'soon' }), task('other'), task('gone'), task('mine')];
  const incoming = [
    task('new', { nextRun: 'now' }),
    task('same', { enabled: false, date: '2027-01-01' }),
    task('other', { commands: '/stop' }),
    { id: 'broken' },
  ];
  const names = new Set(['same', 'other', 'gone', 'new', 'broken']);
  // `same` takes the new date but keeps its own switch and next run, so a member cannot turn it
  // off from afar. `other` has new commands and is switched off until somebody here enables it.
  // `new` arrives switched off and without its next run, and `broken` is left out.
  expect(applyScheduledTasks(present, incoming, names)).toEqual([
    task('same', { date: '2027-01-01', nextRun: 'soon' }),
    task('other', { commands: '/stop', enabled: false }),
    task('mine'),
    task('new', { enabled: false }),
  ]);
});

describe('metadata', () => {
  const server = (fields: object): ServerRecord =>
    ({ id: 'a', name: 'a', isModpack: false, ...fields }) as ServerRecord;
  const keysOf = (fields: object) => [
    ...parseMultihostPrepareMetadata(encodePrepareMetadataFromLocalServer(server(fields))).keys(),
  ];

  it('describes how a folder is prepared', () => {
    // The entries are ordered by key, so equal settings give equal lists. Build numbers and lists
    // are sent as text, which makes a list JSON inside JSON.
    expect(encodePrepareMetadataFromLocalServer(server({ serverType: 'paper', paperBuild: 123 }))).toEqual([
      '{"key":"enable_nogui","value":true}',
      '{"key":"paper_build","value":"123"}',
      '{"key":"required_mods_json","value":"[]"}',
      '{"key":"selected_plugins_json","value":"[]"}',
      '{"key":"server_type","value":"paper"}',
    ]);
    // A blank installer version is left out, but an empty list of arguments is still sent, so that
    // other members can learn that the arguments were removed.
    const fabric = { serverType: 'fabric', loaderVersion: ' 0.16 ', installerVersion: ' ', jvmArgs: [] };
    const always = ['required_mods_json', 'selected_plugins_json', 'server_type'];
    expect(keysOf(fabric)).toEqual([
      'enable_nogui',
      'fabric_loader_version',
      'jvm_args_json',
      'loader_type',
      ...always,
    ]);
    expect(keysOf({ serverType: 'forge', loaderVersion: '1', installerVersion: '2' })).not.toContain(
      'fabric_installer_version',
    );
    expect(encodePrepareMetadataFromLocalServer(undefined)).toEqual([]);
  });

  it('skips invalid entries', () => {
    // With two entries for one key the later one counts, so `a` ends as 2. The broken ones are
    // passed over without an error.
    const texts = [' ', 'x', 7, '{"key":""}', '{"key":"a","value":1}', '{"key":"a","value":2}', 'null'];
    expect([...parseMultihostPrepareMetadata(texts)]).toEqual([['a', 2]]);
    const nested = `{"key":"a","value":${'['.repeat(9000)}${']'.repeat(9000)}}`; // too deep to be written again
    expect([...parseMultihostPrepareMetadata([...texts, nested])]).toEqual([['a', 2]]);
    expect(parseMultihostPrepareMetadata(null).size).toBe(0);
  });

  // An empty object means that nothing is to be changed. With `[]` for the arguments, the shared
  // `-Xmn1G` is removed, but the `-D` argument is this computer's own and stays. The agent in the
  // next case is ignored, which leaves `-Xmn1G` as it was.
  it.each([
    [{ paper_build: '12' }, { paperBuild: 12 }],
    [{ paper_build: 'x', enable_nogui: 'maybe', jvm_args_json: '["-a",1]' }, {}],
    [{ jvm_args_json: '[]' }, { jvmArgs: ['-Dlog4j2.formatMsgNoLookups=true'] }],
    [{ jvm_args_json: '["-Xmn1G","-javaagent:mods/x.jar"]' }, {}],
    [
      { enable_nogui: 0, fabric_loader_version: ' 1 ' },
      { enableNogui: false, loaderVersion: '1' },
    ],
    [{ server_type: 'paper', required_mods_json: '[]', loader_type: 'fabric' }, {}],
    [{ selected_plugins_json: '[{"name":"x"}]' }, { selectedPlugins: [{ name: 'x' }] }],
  ])('copies %o as %o', (values, change) => {
    const here = server({ jvmArgs: ['-Xmn1G', '-Dlog4j2.formatMsgNoLookups=true'] });
    const metadata = new Map<string, unknown>(Object.entries(values));
    expect(changeOfMetadata(metadata, new Set(metadata.keys()), here)).toEqual(change);
  });

  // Each text is split at its spaces, and the expected answer holds for every argument in it.
  it.each([
    ['-Xmx4G -Xss512k -XX:+UseG1GC -XX:+AlwaysPreTouch -XX:-UseAdaptiveSizePolicy', true],
    [
      '-XX:MaxGCPauseMillis=200 -XX:G1HeapRegionSize=8M -XX:G1MixedGCCountTarget=4 -XX:SurvivorRatio=32',
      true,
    ],
    ['-javaagent:x.jar -agentlib:jdwp -agentpath:x -cp -jar @file -Xbootclasspath/a:x.jar', false],
    ['-XX:OnError=1 -XX:OnOutOfMemoryError=sh -XX:Flags=1 -XX:VMOptionsFile=1 -XX:ErrorFile=1', false],
    ['-Xlog:gc*:file=/tmp/x -Xloggc:x -XX:HeapDumpPath=/x -XX:+HeapDumpOnOutOfMemoryError', false],
    ['-Djava.system.class.loader=X -Dlog4j.configurationFile=http://x -XX:ThreadStackSize=1;sh', false],
  ])('shares the arguments %s: %s', (given, isShared) => {
    const list = given.split(' ');
    const metadata = new Map([['jvm_args_json', JSON.stringify(list)]]);
    const here = server({ jvmArgs: ['-javaagent:own.jar'] });
    const change = changeOfMetadata(metadata, new Set(metadata.keys()), here);
    // Shared arguments come first and the computer's own follow. If none of the incoming ones may
    // be shared, the list is left alone.
    expect(change).toEqual(isShared ? { jvmArgs: [...list, '-javaagent:own.jar'] } : {});
    const encoded = encodePrepareMetadataFromLocalServer(server({ jvmArgs: [...list, '-cp'] }));
    const [sent] = encoded.filter((text) => text.includes('jvm_args_json'));
    // Parsed twice, because the value is itself JSON text. The `-cp` added above has to be
    // filtered out when sending, just as it is when receiving.
    expect(JSON.parse(JSON.parse(sent ?? '').value)).toEqual(isShared ? list : []);
  });
});

it.each([
  [{ server_name: ' New ', version: null, server_type: ' PAPER ' }, { name: 'New', serverType: 'paper' }, {}],
  [{ server_name: ' ', server_type: 'spigot', visibility: 'PUBLIC' }, { visibility: 'public' }, {}],
  [{ max_players: 12.7, online_mode: 'false' }, {}, { 'max-players': 12, 'online-mode': false }],
  [
    { max_players: 0, online_mode: 'x', required_mods: 'x', vezorivarive_content_enabled: 1 },
    { vezorivariveContentEnabled: true },
    {},
  ],
])('copies values from the row %o', (row, record, properties) => {
  const here = {
    server: { id: 'a', name: 'Old', version: '1.20', serverType: 'vanilla' as const },
    properties: { 'max-players': 20, 'online-mode': true },
    publicName: (name: string) => name,
  };
  // Only the two properties have agreed values, as a first property value is recorded without
  // being copied. The other fields need none, because this first call is not made for the owner.
  const before = new Map([
    ['max-players', '20'],
    ['online-mode', 'true'],
  ]);
  expect(changesOfRow(row, before, here, false)).toMatchObject({ record, properties });
  // For the owner with nothing agreed, the differences are recorded but not applied. Passing the
  // recorded values back in then shows a row that has not changed since.
  const first = changesOfRow(row, new Map(), here, true);
  expect([first.record, first.properties]).toEqual([{}, {}]); // the owner's computer has the newer values at first
  expect(changesOfRow(row, first.rowValues, here, true)).toMatchObject({ record: {}, properties: {} });
});

// Accepts a list or its JSON text. Null means that nobody is online, while undefined marks a value
// that cannot be read.
it.each([
  ['["Bo"]', ['Bo']],
  [null, []],
  [['Bo'], ['Bo']],
  ['x', undefined],
  ['{}', undefined],
])('reads who is online from %j', (value, players) => {
  expect(onlinePlayersIn(value)).toEqual(players);
});
