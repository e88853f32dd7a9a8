import type { ServerRecord } from '#shared/types/server-record';
import { PlayerActionsDialog } from './PlayerActionsDialog';
import { useOnlineNames, usePlayerData } from './usePlayerData';

interface Props {
  readonly server: ServerRecord;
  readonly name: string;
  readonly open: boolean;
  readonly onClose: () => void;
}

/** The actions for an online player. Until the host has sent the player's data, only the name is known. */
export function OnlinePlayerActions({ server, name, open, onClose }: Props) {
  const listedPlayer = usePlayerData(server.id).items?.find((player) => player.name === name);
  const isOnline = useOnlineNames(server.id).has(name);
  const unlisted = { id: '', name, isOp: false, isWhitelisted: false, isBanned: false };
  return (
    <PlayerActionsDialog
      server={server}
      player={{ ...(listedPlayer ?? unlisted), isOnline }}
      open={open}
      onClose={onClose}
    />
  );
}
