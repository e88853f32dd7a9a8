/*
 * Arguments can make Java run programs, load code and write files anywhere. So this computer accepts only harmless ones
 * from other members: sizes, numbers and switches for the memory and the garbage collector.
 */

const SWITCHES = [
  'Use\\w+GC',
  'UseStringDeduplication',
  'UseLargePages',
  'UseTransparentHugePages',
  'UseNUMA',
  'UseCompressedOops',
  'UseAdaptiveSizePolicy',
  'ParallelRefProcEnabled',
  'DisableExplicitGC',
  'ExplicitGCInvokesConcurrent',
  'AlwaysPreTouch',
  'PerfDisableSharedMem',
  'UnlockExperimentalVMOptions',
  'ZGenerational',
  'ZUncommit',
  'OptimizeStringConcat',
];

/** Only names with these endings are safe: other options take a file or a command, whose name can also be a number. */
const NUMBERS = ['Size', 'Percent', 'Millis', 'Threads', 'Ratio', 'Threshold', 'CountTarget', 'Interval'];

const HARMLESS = new RegExp(
  `^(?:${[
    '-server',
    '-Xm[nsx]\\d+[kmgt]?',
    '-Xss\\d+[kmgt]?',
    `-XX:[+-](?:${SWITCHES.join('|')})`,
    `-XX:\\w+(?:${NUMBERS.join('|')})=\\d+[kmgt]?`,
    '-Dfile\\.encoding=UTF-?8',
    '-Djava\\.awt\\.headless=true',
    '-Djava\\.net\\.preferIPv4Stack=true',
    '--add-modules=jdk\\.incubator\\.vector',
  ].join('|')})$`,
  'i',
);

/** Whether members share an argument. All others stay on the computer where the user set them. */
export const isSharedArgument = (argument: unknown): argument is string =>
  typeof argument === 'string' && HARMLESS.test(argument);
