import { trimMinecraftLine } from '#shared/rules/motd';
import type { ServerRecord } from '#shared/types/server-record';

type Server = Pick<ServerRecord, 'serverType'>;

/** The property that contains the message in players' server lists. */
export const messageKeyOf = ({ serverType }: Server): 'motd' | 'server-name' =>
  serverType === 'bedrock' ? 'server-name' : 'motd';

/** The message as players see it: Bedrock shows only one line, up to the first semicolon. */
export const messageFor = ({ serverType }: Server, text: string): string =>
  serverType === 'bedrock'
    ? text.split('\n').map(trimMinecraftLine).filter(Boolean).join(' ').replaceAll(';', ',')
    : text;
