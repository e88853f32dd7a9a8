/*
 * Arguments can make Java run programs, load code and write files anywhere. From others this computer takes only forms
 * that cannot: sizes, numbers and switches of the memory and its collector.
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

/** No option with such an end names a file or a command, which may consist of digits too. */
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

/** Whether members take an argument over from one another. All others belong to the computer that has them. */
export const isSharedArgument = (argument: unknown): argument is string =>
  typeof argument === 'string' && HARMLESS.test(argument);
