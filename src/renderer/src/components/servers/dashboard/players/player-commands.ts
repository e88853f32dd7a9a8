import { nameInCommand } from '#shared/rules/player-commands';
import { isValidPlayerName } from '#shared/rules/player-lines';
import type { Failure } from '#shared/texts/failures';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { PlainResult } from '#shared/types/result';
import type { ServerRecord } from '#shared/types/server-record';
import { host } from '../../../../lib/host';

/** Resolves with the failure that a request returned or threw, or with undefined on success. */
export const problemOf = (asked: Promise<PlainResult>): Promise<unknown> =>
  asked.then(
    (answer) => (answer.success ? undefined : answer),
    (error: unknown) => error,
  );

/** The console commands that add players to a list or remove them. */
const LIST_CHANGES = {
  op: 'op',
  deop: 'deop',
  whitelist: 'whitelist add',
  unwhitelist: 'whitelist remove',
  ban: 'ban',
  unban: 'pardon',
} as const;
export type ListChange = keyof typeof LIST_CHANGES;

export const changeList = (serverId: string, change: ListChange, name: string): Promise<unknown> =>
  problemOf(
    host().ipc.invoke(IPC_CHANNELS.MODIFY_PLAYER, {
      serverId,
      command: `${LIST_CHANGES[change]} ${nameInCommand(name)}`,
    }),
  );

export const deleteData = (serverId: string, playerId: string, playerName: string): Promise<unknown> =>
  problemOf(host().ipc.invoke(IPC_CHANNELS.DELETE_PLAYER_DATA, { serverId, playerId, playerName }));

/** A line break would start a second command. */
const inOneLine = (reason: string): string => reason.replace(/\s+/g, ' ').trim();

export const banWithReason = (serverId: string, playerName: string, reason: string): Promise<unknown> =>
  problemOf(
    host().ipc.invoke(IPC_CHANNELS.MODIFY_PLAYER, {
      serverId,
      command: `${LIST_CHANGES.ban} ${nameInCommand(playerName)}`,
      reason: inOneLine(reason),
    }),
  );

const failed = (code: Failure['code'], values: Failure['values']) => ({ failure: { code, values } });

/** Makes a running game kick or ban a player. Only the game knows the player's IP address. */
export async function kickOrBan(
  { id: serverId, name: server }: Pick<ServerRecord, 'id' | 'name'>,
  word: 'kick' | 'ban-ip',
  player: string,
  reason: string,
): Promise<unknown> {
  if (!isValidPlayerName(player)) return failed('playerNameInvalid', { player });
  const command = [word, nameInCommand(player), inOneLine(reason)].filter(Boolean).join(' ');
  try {
    const { sent, refusal } = await host().ipc.invoke(IPC_CHANNELS.SERVER_SEND_COMMAND, {
      serverId,
      command,
      awaitsAnswer: true,
    });
    if (!sent) return failed('serverMustRun', { server });
    return refusal ? failed('gameRefused', { server, answer: refusal }) : undefined;
  } catch (error) {
    return error;
  }
}
