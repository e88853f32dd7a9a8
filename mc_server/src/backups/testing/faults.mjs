// Loaded into a service under test before its own code (`node --import`). Makes file operations fail, or ends the
// process at one of them, as a power cut would.
import { promises as files } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

/**
 * `at` is searched for in an operation such as "rename /from/here -> /to/there"; `code` is the error, "DIES" ends the
 * process, and "SILENT" blocks the operation and its thread for ever, as a disconnected network drive does. `after` waits
 * for another operation first, and `times` limits how often the operation fails.
 * @type {{ at: string, code: string, after?: string, times?: number }[]}
 */
const faults = JSON.parse(process.env.FAULTS ?? '[]');
const past = [];

const { open } = files;

const isSilent = faults.some(({ code }) => code === 'SILENT');
if (isSilent) {
  const { setTimeout } = globalThis;
  globalThis.setTimeout = (work, ms, ...more) => setTimeout(work, ms >= 60_000 ? ms / 20 : ms, ...more);
}

/** Ends the process, throws or blocks if a fault is planned for this operation. */
async function strike(name, ...paths) {
  const operation = `${name} ${paths.join(' -> ').replaceAll('\\', '/')}`;
  const fault = faults.find(
    ({ at, after, times }) =>
      times !== 0 &&
      new RegExp(at).test(operation) &&
      (!after || past.some((one) => new RegExp(after).test(one))),
  );
  past.push(operation);
  if (!fault) return;
  if (fault.code === 'DIES') process.kill(process.pid, 'SIGKILL');
  if (fault.times) fault.times -= 1;
  if (fault.code === 'SILENT') return void (await open(process.env.SILENT_PIPE, 'r'));
  throw Object.assign(new Error(`${fault.code}: ${operation}`), { code: fault.code, path: paths[0] });
}

for (const name of [
  'mkdir',
  'open',
  'readdir',
  'stat',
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
    await strike(name, ...given.filter((value) => typeof value === 'string'));
    const result = await original(...given);
    if (name !== 'open') return result;
    for (const use of ['read', 'appendFile', 'sync']) {
      const usual = result[use].bind(result);
      result[use] = async (...how) => {
        await strike(use, String(given[0]));
        return usual(...how);
      };
    }
    return result;
  };
}
syncBuiltinESMExports();
