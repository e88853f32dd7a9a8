// Loaded into a service under test before its own code (`node --import`). Makes file operations fail, or ends the
// process at one of them, as a machine would that loses its power.
import { promises as files } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

/**
 * The first operation that fits, or number `from` of them, and all after it. `at` is looked for in the operation as in
 * "rename /from/here -> /to/there".
 * @type {{ at: string, then: string, from?: number }[]}
 */
const faults = JSON.parse(process.env.FAULTS ?? '[]');
const seen = faults.map(() => 0);

for (const name of [
  'mkdir',
  'open',
  'readdir',
  'lstat',
  'link',
  'copyFile',
  'utimes',
  'rename',
  'rmdir',
  'rm',
]) {
  const original = files[name];
  files[name] = async (...given) => {
    const operation = `${name} ${given.filter((value) => typeof value === 'string').join(' -> ')}`;
    for (const [index, { at, then, from = 1, once = false }] of faults.entries()) {
      if (!new RegExp(at).test(operation)) continue;
      seen[index]++;
      if (seen[index] < from || (once && seen[index] > from)) continue;
      if (then === 'die') process.kill(process.pid, 'SIGKILL');
      if (then !== 'EBUSY') console.log('FAULT');
      throw Object.assign(new Error(`${then}: ${operation}`), { code: then });
    }
    return original(...given);
  };
}
syncBuiltinESMExports();
