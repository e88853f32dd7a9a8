// Loaded into a service under test before the service itself: `node --import`. Makes file operations fail, or ends the
// process at one of them, as a machine would that loses its power.
import { promises as files } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

/** @type {{ operations: string, path: string, from: number, then: string }} */
const { operations, path, from, then } = JSON.parse(process.env.FAULT ?? '{}');
const wanted = new RegExp(path);
let count = 0;

for (const name of operations.split(' ')) {
  const original = files[name];
  files[name] = async (...given) => {
    if (given.some((value) => typeof value === 'string' && wanted.test(value)) && ++count >= from) {
      if (then === 'die') process.kill(process.pid, 'SIGKILL');
      throw Object.assign(new Error(`${then}: ${name} ${given[0]}`), { code: then });
    }
    return original(...given);
  };
}
syncBuiltinESMExports();
