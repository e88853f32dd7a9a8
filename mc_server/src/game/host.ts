import { isAlive } from '#node/processes';

/** Whoever started this service and answers for its games; nobody when it was started by hand. */
const host = Number(process.env.MC_SERVER_HOST_PID) || undefined;
delete process.env.MC_SERVER_HOST_PID; // the game and its plugins inherit the rest

// Windows has no signal that lets a program end in order: the host closes the input instead.
if (host && process.platform === 'win32') process.stdin.resume().on('end', () => process.emit('SIGTERM'));

/** The next run of the application looks only once which games an earlier one has left: none may begin after that. */
export const isHostGone = (): boolean => host !== undefined && (process.ppid !== host || !isAlive(host));
