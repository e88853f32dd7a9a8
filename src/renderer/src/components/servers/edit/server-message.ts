import { trimMinecraftLine } from '#shared/rules/motd';
import type { ServerRecord } from '#shared/types/server-record';

type Server = Pick<ServerRecord, 'serverType'>;

/** The line of `server.properties` that players read in their list of servers. */
export const messageKeyOf = ({ serverType }: Server): 'motd' | 'server-name' =>
  serverType === 'bedrock' ? 'server-name' : 'motd';

/** A message as players will see it: Bedrock shows one line, and nothing behind a semicolon. */
export const messageFor = ({ serverType }: Server, text: string): string =>
  serverType === 'bedrock'
    ? text.split('\n').map(trimMinecraftLine).filter(Boolean).join(' ').replaceAll(';', ',')
    : text;
