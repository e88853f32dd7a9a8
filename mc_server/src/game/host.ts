import { isAlive } from '#node/processes';

/** Whoever started this service and answers for its games; nobody when it was started by hand. */
const host = Number(process.env.MC_SERVER_HOST_PID) || undefined;
delete process.env.MC_SERVER_HOST_PID; // the game and its plugins inherit the rest

/** The next run of the application looks only once which games an earlier one has left: none may begin after that. */
export const isHostGone = (): boolean => host !== undefined && (process.ppid !== host || !isAlive(host));
