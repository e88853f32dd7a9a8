// Wine's own taskkill does not end child processes.
import { spawnSync } from 'node:child_process';

/**
 * Kills a process and its descendants, which it finds through the parent numbers that wmic lists.
 * It exits with 1 without /F, and with 128 when no process has the given number.
 */
const args = process.argv.slice(2);
if (!args.includes('/F')) {
  console.error('ERROR: This process can only be terminated forcefully (with /F option).');
  process.exit(1);
}
const wmic = `${process.env.SystemRoot}\\System32\\wbem\\wmic.exe`;
const { stdout } = spawnSync(wmic, ['process', 'get', 'Name,ParentProcessId,ProcessId'], {
  encoding: 'utf16le',
});
const processes = [...stdout.matchAll(/(\d+)\s+(\d+)\s*$/gm)].map(([, parent, pid]) => [
  Number(parent),
  Number(pid),
]);
const family = [Number(args[args.indexOf('/PID') + 1])];
if (!processes.some(([, pid]) => pid === family[0])) process.exit(128);
// The loop also reaches members added while it runs: 10 adds its child 20, and 20 then adds 30.
// This program leaves itself out, as it may be a descendant too.
for (const member of family) {
  family.push(
    ...processes.filter(([parent, pid]) => parent === member && pid !== process.pid).map(([, pid]) => pid),
  );
}
for (const pid of family) {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // The process has ended together with its parent.
  }
}
