/*
 * Checks which known problems analyzeLogs finds in log lines, how it merges and orders them, and
 * which advice goes with them. The lines pass through the real parser first, because the analysis
 * reads the level and the index that it sets. The cases go from single lines to whole logs, where
 * several findings affect each other, and end with the texts of the advice and the speed.
 */
import { expect, it } from 'vitest';
import type { Catalogue } from '../../../../locales/catalogue';
import { logAdvice as english } from '../../../../locales/en/dashboard/log-advice';
import { ANALYSIS_RULES, adviceFor } from './insight-rules';
import { analyzeLogs } from './log-insights';
import { parseLogLine } from './log-parser';

/**
 * Numbers the lines from 100, so that an index cannot be confused with a place in the array: the
 * third line has the index 102. The default file name is not a crash report, so links to reports
 * stay possible.
 */
const analyze = (lines: readonly string[], serverType?: string, file = 'latest.log') =>
  analyzeLogs(
    lines.map((raw, place) => parseLogLine(raw, 100 + place)),
    serverType,
    file,
  );

// An undefined insight means that the line must yield nothing. With the type "fabric", the version
// message counts only when the line itself names Paper. The last four rows hold real signs of
// problems inside chat at the info level, which must be ignored, and the two stack frames show
// that the bare words "TickingBlockEntity" are no sign of an error.
it.each<[line: string, insight: string | undefined, serverType?: string]>([
  ['[12:00:00 WARN]: You are 3 version(s) behind. Download it from:', 'paper-outdated-build', 'paper'],
  ['[12:00:00 WARN]: You are 3 version(s) behind', undefined, 'fabric'],
  ['[12:00:00 WARN]: [Paper] You are 3 version(s) behind', 'paper-outdated-build', 'fabric'],
  ['*** Your version of Paper is 1.21.1-40, which is 12 builds behind ***', 'paper-outdated-build'],
  ['[12:00:00] [Server thread/WARN]: **** FAILED TO BIND TO PORT!', 'port-already-in-use'],
  ['java.net.BindException: Address already in use: bind', 'port-already-in-use'],
  ['Errors$NativeIoException: bind(..) failed: Cannot assign requested address', 'wrong-server-ip'],
  ['Error: LinkageError: java.lang.UnsupportedClassVersionError: x', 'java-version-mismatch'],
  [
    '(class file version 65.0), this version of the Java Runtime only recognizes class file versions up to 61.0',
    'java-version-mismatch',
  ],
  ['Exception in thread "main" java.lang.OutOfMemoryError: Java heap space', 'out-of-memory'],
  ['You need to agree to the EULA in order to run the server. Go to eula.txt', 'eula-not-accepted'],
  ['[main/ERROR]: Found duplicate mods:', 'duplicate-mods'],
  ['Mod ‘Lithium’ (lithium) requires fabric-api 0.90 or later, which is missing!', 'missing-dependency'],
  ['Mod lithium requires fabric-api which is missing', 'missing-dependency'],
  ['org.bukkit.plugin.UnknownDependencyException: Vault', 'missing-dependency'],
  ['MissingModsException: Mod bigreactors requires [cofhcore]', 'missing-dependency'],
  [
    "Mod ID: 'curios', Requested by: 'artifacts', Expected range: '[5,)', Actual version: '[MISSING]'",
    'missing-dependency',
  ],
  [
    'Mod §eartifacts§r requires §6curios§r §o5.0 or above§r; Currently, §6curios§r is §o§nnot installed',
    'missing-dependency',
  ],
  ['lithium requires version 2 or later of quilted_fabric_api, which is missing!', 'missing-dependency'],
  ['lithium requires any version of fabric-api, which is missing!', 'missing-dependency'],
  ['at net.minecraft.world.chunk.LevelChunk$BoundTickingBlockEntity.tick(LevelChunk.java:1)', undefined],
  ['at net.minecraft.world.level.block.entity.TickingBlockEntity.tick(TickingBlockEntity.java:1)', undefined],
  ['net.minecraft.ReportedException: Ticking block entity', 'chunk-or-entity-error'],
  ['java.lang.IllegalArgumentException: Unsupported class file major version 65', 'java-version-mismatch'],
  [
    'class jdk.internal.loader.ClassLoaders$AppClassLoader cannot be cast to class java.net.URLClassLoader',
    'java-version-mismatch',
  ],
  ['MixinApplyError: Mixin [sodium.mixins.json] failed', 'mixin-error'],
  ['[12:00:00] [Server thread/ERROR]: Failed to save level', 'chunk-or-entity-error'],
  ['authserver.mojang.com: the request failed', 'mojang-auth-offline'],
  ['# A fatal error has been detected by the Java Runtime Environment:', 'fatal-crash-report'],
  ['[12:00:00] [Server thread/INFO]: <Mara> I had java.lang.OutOfMemoryError yesterday', undefined],
  ['[12:00:00 INFO]: [Not Secure] <[VIP] Mara> Address already in use', undefined],
  ['[12:00:00] [Server thread/INFO] (Minecraft) * Mara saw a MixinApplyError', undefined],
  ['[12:00:00] [Async Chat Thread - #0/INFO]: Mara: see crash-2024-01-05_12.00.00-server.txt', undefined],
])('finds in "%s" the problem %s', (line, insight, serverType) => {
  // Compares the whole list, so a row also fails when its line yields a second problem.
  expect(analyze([line], serverType).map(({ id }) => id)).toEqual(insight ? [insight] : []);
});

it('lists each problem once with all its lines, the most severe first', () => {
  const found = analyze([
    'Failed to save level',
    'Hi',
    'Address already in use',
    'FAILED TO BIND TO PORT',
    'MixinApplyError',
  ]);
  // Both messages about the port fall under one problem, with the indices 102 and 103. The level
  // that failed to save was logged first, at 100, but comes last because severity decides before
  // the place in the log.
  expect(found.map(({ id, lineIndices }) => [id, lineIndices])).toEqual([
    ['port-already-in-use', [102, 103]],
    ['mixin-error', [104]],
    ['chunk-or-entity-error', [100]],
  ]);
});

// The line "FAILED TO BIND TO PORT" is the same for both problems, so only the address and the
// reason can tell them apart. The reason may be in the language of the system. A specific address
// is no proof by itself: with "Address already in use" the problem remains the port.
it.each([
  ['wrong-server-ip', '*', 'Cannot assign requested address: bind'],
  ['wrong-server-ip', '192.0.2.7', "Can't assign requested address"],
  ['wrong-server-ip', '192.0.2.7', "Ne peut attribuer l'adresse demandée"],
  ['port-already-in-use', '192.0.2.7', 'Address already in use'],
  ['port-already-in-use', '*', 'Adresse déjà utilisée'],
])('finds %s for the address %s and the reason "%s"', (id, address, reason) => {
  const lines = [
    `[12:00:00] [Server thread/INFO]: Starting Minecraft server on ${address}:25565`,
    '**** FAILED TO BIND TO PORT!',
    `The exception was: java.net.BindException: ${reason}`,
    'Perhaps a server is already running on that port?',
  ];
  // Exactly one problem may remain, since the one about the address takes over the lines of the
  // one about the port and replaces it.
  expect(analyze(lines).map((insight) => insight.id)).toEqual([id]);
});

it('links to the last crash report in a log, unless it is already shown', () => {
  const report = (second: number) => `crash-2024-01-05_12.00.0${second}-server.txt`;
  const lines = [`See ${report(1)}`, 'FAILED TO BIND TO PORT', `See ${report(2)}`, 'Crash report saved to:'];
  const [, crash] = analyze(lines);
  expect(crash).toMatchObject({ id: 'fatal-crash-report', lineIndices: [102, 103] });
  expect(crash?.action).toMatchObject({ type: 'open-crash-report', payload: { fileName: report(2) } });
  // With the second report as the current file, a link would lead to the file that is already
  // open.
  expect(analyze(lines, 'vanilla', report(2))[1]?.action).toBeUndefined();
});

it('never links to a missing place', () => {
  for (const rule of ANALYSIS_RULES) {
    // The list leaves out "mods", so this is the advice for a server without that place.
    const { solution, action } = adviceFor(rule, ['performance', 'console']);
    // The solution is a path of names joined by dots, followed one name at a time from the top of
    // the English table. Object() lets each step index whatever the step before it returned.
    const text = solution
      .split('.')
      .reduce<Catalogue | string>((table, name) => Object(table)[name], english);
    expect(text).not.toMatch(/button above|Server Settings|\btab\b|catalog/i);
    // Without "mods", the advice may open a folder or offer no action at all.
    expect([undefined, 'open-folder']).toContain(action?.type);
    // The counterpart: once "mods" is available, a rule that needs it keeps its own action.
    if (rule.needs === 'mods') expect(adviceFor(rule, ['mods'])).toMatchObject({ action: rule.action });
  }
});

it('stays fast with very long lines', () => {
  const begun = process.cpuUsage();
  // Each line repeats a piece of a known message without completing it, the hardest case for a
  // pattern that backtracks. "mod requires " alone becomes 1.3 million characters, of which the
  // parser's patterns and the rules see only the first 2000.
  expect(
    analyze(['mod requires ', 'plugin ', '/', 'crash-', 'saved to: '].map((part) => part.repeat(100_000))),
  ).toEqual([]);
  expect(process.cpuUsage(begun).user).toBeLessThan(1_000_000); // microseconds, on a busy computer too
});
