/*
 * Renders a button that whitelists the player on the server and then starts the game. The command
 * goes to the main process over IPC, and the launch follows only if that attempt succeeded.
 */
import { nameInCommand } from '#shared/rules/player-commands';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useBusy } from '../../hooks/useBusy';
import { attempt } from '../../lib/attempt';
import { host } from '../../lib/host';
import { useTranslation } from '../../locales/useTranslation';
import { Button } from '../ui/Button';
import { launch } from './client-launch';

interface Props {
  readonly serverId: string;
  readonly player: string;
  readonly options: ClientLaunchOptions;
}

/** Lets owners add themselves to the whitelist of their own server. */
export function AddToWhitelistButton({ serverId, player, options }: Props) {
  const { t } = useTranslation(['common', 'dashboard']);
  const { isBusy, during } = useBusy();
  const add = async () => {
    // The name passes through `nameInCommand` because it becomes part of a command text.
    const command = `whitelist add ${nameInCommand(player)}`;
    const isAdded = await during(() =>
      attempt(t('serverControl.notWhitelisted'), () =>
        host().ipc.invoke(IPC_CHANNELS.MODIFY_PLAYER, { serverId, command }),
      ),
    );
    // Not awaited, so the button stops showing as busy once the command is done, not when the
    // launch is over.
    if (isAdded) void launch(options);
  };
  return (
    <Button variant="main" loading={isBusy} onClick={() => void add()}>
      {t('joining.addAndJoin', { player })}
    </Button>
  );
}
