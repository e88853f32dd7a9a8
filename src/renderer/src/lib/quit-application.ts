import { host } from './host';

/** Ends the application properly, whatever closing the window is set to do. */
export const quitApplication = (): void => host().ipc.send('QUIT_DECIDED');
