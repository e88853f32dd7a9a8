/*
 * Loaded into a program before its own code: kills it, as a power cut would, before its change to the disk of the number
 * KILL_AT_CHANGE. Only changes of paths count that begin with one of KILL_IN, a JSON list.
 * With KILL_HOST_TOO, a control service takes its host along.
 */
import { promises as files } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

// The service removes the number of its host from what its children inherit.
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
