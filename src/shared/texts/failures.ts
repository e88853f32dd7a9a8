import type { Phrase } from './phrase';

/**
 * Why something did not work, as the player reads it: what is wrong, and what to do about it. The other languages
 * stand in the window's `failures` texts; a code without its text there does not compile.
 */
export const FAILURES = {
  /** Nobody foresaw it. The detail is for those who look into it. */
  unexpected: '{{detail}}',
  appClosing: '{{app}} is closing',
  startCancelled: 'Start cancelled',
  serverNotFound: 'Server {{serverId}} not found',
  serverFolderMissing: 'The folder of {{server}} is missing: {{folder}}',
  serverFolderHeld: '{{server}} is being moved, copied or removed',
  portOfOtherServer:
    'Port {{port}} is already used by your server {{holder}}. Stop that one first, or change server-port in the server.properties of {{server}}.',
  portOfOtherProgram:
    'Port {{port}} is already used by another program on this computer, perhaps by another Minecraft server. Close it, or change server-port in the server.properties of {{server}}.',
} as const;

export type Failure = Phrase<typeof FAILURES>;
export type FailureCode = Failure['code'];
