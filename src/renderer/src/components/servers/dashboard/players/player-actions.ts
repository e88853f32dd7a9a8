import {
  Ban,
  Gavel,
  ListPlus,
  ListX,
  type LucideIcon,
  ShieldMinus,
  ShieldPlus,
  Trash2,
  Undo2,
  UserX,
} from 'lucide-react';
import type { PlayerEntry } from '#shared/types/contract/servers/live';
import type { ServerRecord } from '#shared/types/server-record';
import { banWithReason, changeList, deleteData, kickOrBan } from './player-commands';

/** The player data that the actions need. */
export interface ActionTarget extends Omit<PlayerEntry, 'uuid'> {
  readonly isOnline: boolean;
}

/** The state of the server that decides which actions are available. */
interface ActionPlace {
  readonly isBedrock: boolean;
  readonly hasWhitelist: boolean;
  /** Another member of the group currently hosts this server's world. */
  readonly isHostedElsewhere: boolean;
}

type ActionId = 'kick' | 'whitelist' | 'op' | 'ban' | 'unban' | 'deop' | 'unwhitelist' | 'banip' | 'delete';

export interface PlayerAction {
  readonly id: ActionId;
  readonly icon: LucideIcon;
  /** The colour of a starting server (amber), of an online one (green), or red. */
  readonly tone?: 'starting' | 'online' | 'danger';
  /** A severe action, confirmed with a red button. */
  readonly isDangerous?: boolean;
  /** Only available to the member who hosts the world. */
  readonly isForHost?: boolean;
  readonly takesReason?: true;
  readonly isOffered: (player: ActionTarget, place: ActionPlace) => boolean;
  /** Resolves with the failure, or with undefined on success. */
  readonly run: (server: ServerRecord, player: ActionTarget, reason: string) => Promise<unknown>;
}

/** All actions for a player, in the order of the dialog. */
const PLAYER_ACTIONS: readonly PlayerAction[] = [
  {
    id: 'kick',
    icon: UserX,
    isDangerous: true,
    isForHost: true,
    takesReason: true,
    isOffered: ({ isOnline }) => isOnline,
    run: (server, { name }, reason) => kickOrBan(server, 'kick', name, reason),
  },
  {
    id: 'whitelist',
    icon: ListPlus,
    isOffered: ({ isWhitelisted }, { hasWhitelist }) => hasWhitelist && !isWhitelisted,
    run: ({ id }, { name }) => changeList(id, 'whitelist', name),
  },
  {
    id: 'op',
    icon: ShieldPlus,
    tone: 'starting',
    isOffered: ({ isOp }) => !isOp,
    run: ({ id }, { name }) => changeList(id, 'op', name),
  },
  {
    id: 'ban',
    icon: Ban,
    tone: 'danger',
    isDangerous: true,
    takesReason: true,
    isOffered: ({ isBanned }, { isBedrock }) => !isBedrock && !isBanned,
    run: ({ id }, { name }, reason) =>
      reason.trim() ? banWithReason(id, name, reason) : changeList(id, 'ban', name),
  },
  {
    id: 'unban',
    icon: Undo2,
    tone: 'online',
    isOffered: ({ isBanned }) => isBanned,
    run: ({ id }, { name }) => changeList(id, 'unban', name),
  },
  {
    id: 'deop',
    icon: ShieldMinus,
    tone: 'danger',
    isOffered: ({ isOp }) => isOp,
    run: ({ id }, { name }) => changeList(id, 'deop', name),
  },
  {
    id: 'unwhitelist',
    icon: ListX,
    tone: 'danger',
    isOffered: ({ isWhitelisted }, { hasWhitelist }) => hasWhitelist && isWhitelisted,
    run: ({ id }, { name }) => changeList(id, 'unwhitelist', name),
  },
  {
    id: 'banip',
    icon: Gavel,
    tone: 'danger',
    isDangerous: true,
    isForHost: true,
    takesReason: true,
    isOffered: ({ isOnline }, { isBedrock }) => !isBedrock && isOnline,
    run: (server, { name }, reason) => kickOrBan(server, 'ban-ip', name, reason),
  },
  {
    id: 'delete',
    icon: Trash2,
    isDangerous: true,
    isForHost: true,
    // The file names contain the player's id.
    isOffered: ({ id }) => id !== '',
    run: ({ id: serverId }, { id, name }) => deleteData(serverId, id, name),
  },
];

export const actionsFor = (player: ActionTarget, place: ActionPlace): readonly PlayerAction[] =>
  PLAYER_ACTIONS.filter(
    ({ isForHost, isOffered }) => !(isForHost && place.isHostedElsewhere) && isOffered(player, place),
  );
