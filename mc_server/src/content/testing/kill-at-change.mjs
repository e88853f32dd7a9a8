/*
 * Loaded into a program before its own code: kills the program, as a power cut would, before change number
 * KILL_AT_CHANGE to the disk. Counts only paths that begin with an entry of KILL_IN, a JSON list. With KILL_HOST_TOO,
 * a control service also kills its host.
 */
import { promises as files } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

// Read now, because the service removes the process id of its host from its environment.
const { KILL_HOST_TOO, MC_SERVER_HOST_PID } = process.env;
let changesLeft = Number(process.env.KILL_AT_CHANGE);
const places = JSON.parse(process.env.KILL_IN ?? '[]');

for (const name of ['mkdir', 'open', 'rename', 'unlink', 'rm']) {
  const original = files[name];
  files[name] = (...given) => {
    const isRead = name === 'open' && (given[1] ?? 'r') === 'r';
    if (!isRead && places.some((place) => String(given[0]).startsWith(place)) && --changesLeft === 0) {
      if (KILL_HOST_TOO && MC_SERVER_HOST_PID) process.kill(Number(MC_SERVER_HOST_PID), 'SIGKILL');
      process.kill(process.pid, 'SIGKILL');
      return new Promise(() => {});
    }
    return original(...given);
  };
}
syncBuiltinESMExports();
