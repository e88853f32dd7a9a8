// `npm run bench`: each figure beside its yardstick, measured in the same run. `npm run bench host` measures
// one group.
import { spawnSync } from 'node:child_process';
import type { Figure } from './figure';

/**
 * The module of a group is imported only when its function is called, so naming one group does not
 * by itself load the others. The keys are the names accepted on the command line, and their order
 * is the order of the run.
 */
const GROUPS: Readonly<Record<string, () => Promise<readonly Figure[]>>> = {
  account: async () => (await import('./account')).benchAccount(),
  host: async () => (await import('./host')).benchHost(),
  service: async () => (await import('./service')).benchService(),
  backup: async () => (await import('./backup')).benchBackup(),
  servers: async () => (await import('./servers')).benchServers(),
  home: async () => (await import('./home')).benchHome(),
  console: async () => (await import('./console')).benchConsole(),
  dashboard: async () => (await import('./dashboard')).benchDashboard(),
  latency: async () => (await import('./latency')).benchLatency(),
  'many-files': async () => (await import('./many-files')).benchManyFiles(),
  mirror: async () => (await import('./mirror')).benchMirror(),
  package: async () => (await import('./package')).benchPackage(),
  mods: async () => (await import('./mods')).benchMods(),
  packs: async () => (await import('./packs')).benchPacks(),
  play: async () => (await import('./play')).benchPlay(),
  search: async () => (await import('./search')).benchSearch(),
  tunnels: async () => (await import('./tunnels')).benchTunnels(),
  worlds: async () => (await import('./worlds')).benchWorlds(),
  'small-files': async () => (await import('./small-files')).benchSmallFiles(),
  'world-files': async () => (await import('./world-files')).benchWorldFiles(),
};

const wanted = process.argv.slice(2);
/**
 * A misspelled name stops the run here with status 1, because the filter below would only leave it
 * out.
 */
const unknown = wanted.filter((name) => !GROUPS[name]);
if (unknown.length) {
  console.error(`There is no group ${unknown.join(', ')}; there are ${Object.keys(GROUPS).join(', ')}.`);
  process.exit(1);
}

/**
 * Rounds for display only: 1234.5 becomes 1230. The limit is compared with the exact value, so
 * 50.04 prints as 50 and is still ABOVE a limit of 50.
 */
const rounded = (value: number): string =>
  value.toLocaleString('en', { maximumSignificantDigits: 3, useGrouping: false });

/**
 * Without names all groups run. A name given twice still runs once.
 */
const groups = Object.entries(GROUPS).filter(([group]) => !wanted.length || wanted.includes(group));
let kept = true;
for (const [group, measure] of groups) {
  if (groups.length > 1) {
    // Each group runs in its own process, so that memory used by other groups does not count.
    const { status } = spawnSync(process.execPath, [process.argv[1] ?? '', group], { stdio: 'inherit' });
    // The status is null if a signal ended the child, which also counts as a failure. The later
    // groups run nevertheless.
    kept &&= status === 0;
    continue;
  }
  for (const { name, value, unit, yardstick, yardstickValue, limit } of await measure()) {
    const beside =
      yardstickValue === undefined ? '' : `   (${yardstick}: ${rounded(yardstickValue)} ${unit})`;
    // A figure without a limit cannot fail the run. A value equal to its limit passes, whereas NaN
    // does not.
    const within = limit === undefined || value <= limit;
    kept &&= within;
    const judged = limit === undefined ? '' : `   ${within ? 'within' : 'ABOVE'} ${rounded(limit)} ${unit}`;
    console.log(`${name}: ${rounded(value)} ${unit}${beside}${judged}`);
  }
}
process.exit(kept ? 0 : 1);
