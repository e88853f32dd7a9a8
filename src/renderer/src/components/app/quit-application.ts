import { host } from '../../lib/host';

/** Ends the application in order. What closing the window means stays as the user has chosen it. */
export const quitApplication = (): void => host().ipc.send('QUIT_DECIDED');
