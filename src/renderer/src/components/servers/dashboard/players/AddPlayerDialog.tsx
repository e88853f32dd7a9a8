/*
 * Lets the user type a name or pick a known player, and adds that name to one of the server's
 * lists. The text field drives everything: it filters the candidates, and its trimmed value is
 * what gets submitted. Clicking a candidate merely fills the field, so adding still takes a
 * submit. After a success the field is emptied and the dialog stays open for the next name.
 */
import { Search } from 'lucide-react';
import { useId, useState } from 'react';
import { toast } from 'sonner';
import { editionOf } from '#shared/rules/server-kinds';
import type { PlayerEntry } from '#shared/types/contract/servers/live';
import type { ServerRecord } from '#shared/types/server-record';
import { useBusy } from '../../../../hooks/useBusy';
import { cx } from '../../../../lib/cx';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { Head } from '../../../ui/Head';
import { Input } from '../../../ui/Input';
import { changeList } from './player-commands';
import { findCandidates, PLAYER_LISTS, type PlayerListId } from './player-lists';
import { VirtualGrid } from './VirtualGrid';

interface Props {
  readonly server: ServerRecord;
  readonly list: PlayerListId;
  readonly players: readonly PlayerEntry[];
  /**
   * Holds player names, not ids, since it is looked up with player.name.
   */
  readonly online: ReadonlySet<string>;
  readonly open: boolean;
  readonly onClose: () => void;
}

/** Adds a player to one of the server's lists: a known player, or any name. */
export function AddPlayerDialog({ server, list, players, online, open, onClose }: Props) {
  const { t } = useTranslation('dashboard');
  // The submit button is in the dialog's footer, outside the form element, and is tied to it
  // through this id.
  const formId = useId();
  const [text, setText] = useState('');
  const { isBusy: isAdding, during } = useBusy();
  // Passed on to the candidate search, and also selects the hint shown when there are no
  // candidates.
  const isBedrock = editionOf(server.serverType) === 'bedrock';
  // The list determines the change to send and the translation keys for the button, the title and
  // the success message.
  const { change, addLabel, target } = PLAYER_LISTS[list];
  const name = text.trim();
  const candidates = findCandidates(players, list, text, isBedrock);

  const add = async () => {
    // Blank input does nothing, and neither does a second submit while the first is still running,
    // so a change is not sent twice.
    if (!name || isAdding) return;
    await during(async () => {
      // The problem is returned rather than thrown. Throwing it here skips the success message and
      // the reset below, so the typed name stays in the field for another try.
      const problem = await changeList(server.id, change, name);
      if (problem) throw problem;
      toast(t('players.playerAdded'), {
        description: t('players.playerAddedDesc', { name, target: t(target) }),
      });
      // Also resets the candidates, as they are computed from this text on every render.
      setText('');
    }, t('players.failedToAddPlayer'));
  };

  // When no candidate fits, a second line explains what can be entered. It is left out for an
  // empty field unless the server is a Bedrock one, which has a hint for both cases.
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      fills
      height={440}
      title={t(addLabel)}
      description={t('players.addPlayerModalDesc')}
      footer={
        <Button type="submit" form={formId} variant="main" disabled={!name} loading={isAdding}>
          {t(addLabel)}
        </Button>
      }
    >
      <form
        id={formId}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load a page in place of the
          // app.
          event.preventDefault();
          void add();
        }}
      >
        <Input
          icon={<Search aria-hidden />}
          aria-label={t('players.searchOrEnterPlaceholder')}
          placeholder={t('players.searchOrEnterPlaceholder')}
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
      </form>
      {candidates.length > 0 ? (
        <VirtualGrid
          className="-mx-2 mt-2 min-h-0 flex-1"
          label={t('players.managementTitle')}
          items={candidates}
          keyOf={({ id }) => id}
          height={40}
          draw={(player) => (
            <button
              type="button"
              onClick={() => setText(player.name)}
              className="flex size-full items-center gap-3 rounded-lg px-2 text-left transition-colors hover:bg-raised"
            >
              <Head name={player.name} size="small" state={online.has(player.name) ? 'online' : 'offline'} />
              <span className="min-w-0 flex-1 truncate font-medium">{player.name}</span>
              <span className={cx('text-xs', online.has(player.name) ? 'text-online' : 'text-muted')}>
                {t(online.has(player.name) ? 'players.online' : 'players.offline')}
              </span>
            </button>
          )}
        />
      ) : (
        <div className="grid flex-1 content-center gap-1 text-center">
          <p className="font-medium">{t(name ? 'players.noMatching' : 'players.startSearch')}</p>
          {(name || isBedrock) && (
            <p className="text-xs text-muted">
              {t(
                !isBedrock
                  ? 'players.enterFullUsernameNotice'
                  : name
                    ? 'players.bedrockOnlyJoinedNotice'
                    : 'players.bedrockOnlyJoinedAvailable',
              )}
            </p>
          )}
        </div>
      )}
    </Dialog>
  );
}
