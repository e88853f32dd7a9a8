import { trimMinecraftLine } from '#shared/rules/motd';
import { editionOf } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import { normalizeMotdFromProperties } from './motd-text';

type Server = Pick<ServerRecord, 'serverType'>;

/** The property that contains the message in players' server lists. */
export const messageKeyOf = ({ serverType }: Server): 'motd' | 'server-name' =>
  editionOf(serverType) === 'bedrock' ? 'server-name' : 'motd';

/** The typed message as players see it: Bedrock shows only one line, up to the first semicolon. */
export function messageFor({ serverType }: Server, typed: string): string {
  const message = normalizeMotdFromProperties(typed);
  return editionOf(serverType) === 'bedrock'
    ? message.split('\n').map(trimMinecraftLine).filter(Boolean).join(' ').replaceAll(';', ',')
    : message;
}
