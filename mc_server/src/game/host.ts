import { isAlive } from '#node/processes';

/** The process id of the host that started this service; undefined when the user started it by hand. */
const host = Number(process.env.MC_SERVER_HOST_PID) || undefined;
delete process.env.MC_SERVER_HOST_PID; // the game and its plugins inherit the environment

// Windows has no signal for an orderly end, so the host closes the input instead.
if (host && process.platform === 'win32') process.stdin.resume().on('end', () => process.emit('SIGTERM'));

/** The next run of the application looks for leftover games only once, so none may start after the host has ended. */
export const isHostGone = (): boolean => host !== undefined && (process.ppid !== host || !isAlive(host));
