// Loaded into a service under test before its own code (`node --import`). Makes file operations fail, or ends the
// process at one of them, as a power cut would.
import { promises as files } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

/**
 * `at` is searched for in an operation such as "rename /from/here -> /to/there"; `code` is the error, and "DIES" ends
 * the process. `after` waits for another operation first.
 * @type {{ at: string, code: string, after?: string }[]}
 */
const faults = JSON.parse(process.env.FAULTS ?? '[]');
const past = [];

for (const name of [
  'mkdir',
  'open',
  'lstat',
  'link',
  'copyFile',
  'utimes',
  'rename',
  'rmdir',
  'rm',
  'unlink',
]) {
  const original = files[name];
  files[name] = async (...given) => {
    const paths = given.filter((value) => typeof value === 'string').join(' -> ');
    const operation = `${name} ${paths.replaceAll('\\', '/')}`;
    const fault = faults.find(
      ({ at, after }) =>
        new RegExp(at).test(operation) && (!after || past.some((one) => new RegExp(after).test(one))),
    );
    past.push(operation);
    if (!fault) return original(...given);
    if (fault.code === 'DIES') process.kill(process.pid, 'SIGKILL');
    throw Object.assign(new Error(`${fault.code}: ${operation}`), { code: fault.code });
  };
}
syncBuiltinESMExports();
