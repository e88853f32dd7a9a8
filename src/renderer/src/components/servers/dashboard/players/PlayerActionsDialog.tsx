/*
 * Offers the actions that suit one player and carries out the chosen one after a confirmation. The
 * `action` state decides which of two dialogs is drawn: without one, `actionsFor` supplies a list
 * of buttons; with one, a form asks for confirmation and, for some actions, a reason. Submitting
 * the form leads through `run` to the action's own `run`, then to a toast and `close`. The parent
 * owns `open`, so this code can only ask to be closed through `onClose`.
 */
import { useId, useState } from 'react';
import { toast } from 'sonner';
import { editionOf } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import { useBusy } from '../../../../hooks/useBusy';
import { useIsHostedElsewhere } from '../../../../hooks/world-hosts';
import { cx } from '../../../../lib/cx';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { Field } from '../../../ui/Field';
import { Head } from '../../../ui/Head';
import { Input } from '../../../ui/Input';
import { Notice } from '../../../ui/Notice';
import { type ActionTarget, actionsFor, type PlayerAction } from './player-actions';
import { useHasWhitelist } from './usePlayerData';

/**
 * Text colours by the `tone` of an action. The class names stand here in full because Tailwind
 * finds classes by scanning the source text, and the `!` lets them win over the colour of the
 * button itself.
 */
const TONES = { starting: 'text-starting!', online: 'text-online!', danger: 'text-danger!' } as const;

interface Props {
  readonly server: ServerRecord;
  readonly player: ActionTarget;
  /** The content stays during the closing animation. */
  readonly open: boolean;
  /**
   * Called on cancel, on dismissal and after an action has run; the parent must then set `open` to
   * false.
   */
  readonly onClose: () => void;
}

/** The actions for one player: first the choice, then a confirmation. */
export function PlayerActionsDialog({ server, player, open, onClose }: Props) {
  const { t } = useTranslation('dashboard');
  const formId = useId();
  const [action, setAction] = useState<PlayerAction>();
  const [reason, setReason] = useState('');
  const { isBusy: isRunning, during } = useBusy();
  // What the server allows, as input for `actionsFor`. It is built before the early return below
  // because it calls hooks, which must run in the same order on each render.
  const place = {
    isBedrock: editionOf(server.serverType) === 'bedrock',
    hasWhitelist: useHasWhitelist(server.id),
    isHostedElsewhere: useIsHostedElsewhere(server),
  };
  const { name } = player;
  // The key is built from the action's id, so a new action needs its own `label` and `desc` texts.
  const labelOf = ({ id }: PlayerAction) => t(`players.actions.${id}.label`);

  // Serves both for choosing an action and, with undefined, for going back to the list. The reason
  // is cleared each time, so text typed for a ban can't end up in a kick.
  const pick = (next: PlayerAction | undefined) => {
    setAction(next);
    setReason('');
  };
  // The component can stay mounted while closed, so the choice is reset here. Otherwise the next
  // opening would start in the confirmation of the previous action.
  const close = () => {
    onClose();
    pick(undefined);
  };
  const run = async (chosen: PlayerAction) => {
    // A submit that arrives while an action is running is dropped, so the command isn't sent
    // twice.
    if (isRunning) return;
    const label = labelOf(chosen);
    await during(
      async () => {
        // An action reports failure by resolving with a problem. Throwing it skips the success
        // toast and hands it to `during` in the same way as a rejected promise. `reason` is an
        // empty string if nothing was typed.
        const problem = await chosen.run(server, player, reason);
        if (problem) throw problem;
        toast(t('players.dialog.actionSuccess', { action: label }), {
          description: t('players.dialog.actionSuccessDesc', { name }),
        });
      },
      t('players.dialog.actionFailed', { action: label.toLowerCase() }),
    );
    close();
  };

  if (!action) {
    return (
      <Dialog
        open={open}
        onOpenChange={close}
        width="small"
        title={t('players.dialog.title')}
        description={t('players.dialog.selectAction', { name })}
        footer={
          <Button variant="quiet" onClick={close}>
            {t('players.dialog.cancel')}
          </Button>
        }
      >
        <div className="flex items-center gap-3 pb-3">
          <Head name={name} state={player.isOnline ? 'online' : 'offline'} />
          <div className="min-w-0">
            <p className="selectable truncate font-medium">{name}</p>
            <p className={cx('text-xs', player.isOnline ? 'text-online' : 'text-muted')}>
              {t(player.isOnline ? 'players.online' : 'players.offline')}
            </p>
          </div>
        </div>
        <ul className="-mx-2 flex flex-col">
          {actionsFor(player, place).map((offered) => (
            <li key={offered.id}>
              <Button
                variant="quiet"
                onClick={() => pick(offered)}
                className={cx(
                  'w-full justify-start! [&_svg]:shrink-0',
                  offered.tone ? TONES[offered.tone] : 'text-text!',
                )}
              >
                <offered.icon aria-hidden />
                <span className="truncate">{labelOf(offered)}</span>
              </Button>
            </li>
          ))}
        </ul>
      </Dialog>
    );
  }

  // The confirm button sits in the footer outside the form, so `formId` ties the two together. A
  // dangerous action doesn't focus that button, so a second Enter after choosing it doesn't
  // confirm at once. Dismissal is ignored while the action runs.
  const { id, isDangerous, takesReason } = action;
  return (
    <Dialog
      open={open}
      onOpenChange={() => !isRunning && close()}
      width="small"
      title={labelOf(action)}
      description={t(`players.actions.${id}.desc`)}
      footer={
        <>
          <Button variant="quiet" disabled={isRunning} onClick={() => pick(undefined)}>
            {t('players.dialog.back')}
          </Button>
          <Button
            type="submit"
            form={formId}
            variant={isDangerous ? 'danger' : 'main'}
            loading={isRunning}
            autoFocus={!isDangerous}
          >
            {t(isRunning ? 'players.dialog.executing' : 'players.dialog.confirm')}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className="flex flex-col gap-3"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          void run(action);
        }}
      >
        <div className="flex items-center gap-3">
          <Head name={name} />
          <p className="selectable truncate font-medium">{name}</p>
        </div>
        {takesReason && (
          <Field
            label={t('players.dialog.reasonOptional')}
            hint={id === 'banip' ? t('players.dialog.banIpNote') : undefined}
          >
            <Input
              autoFocus
              placeholder={t('players.dialog.reasonPlaceholder', { action: labelOf(action).toLowerCase() })}
              value={reason}
              onChange={(event) => setReason(event.target.value)}
            />
          </Field>
        )}
        {id === 'delete' && (
          <Notice tone="error" title={t('players.dialog.deleteWarning')}>
            {t('players.dialog.deleteWarningDesc', { name })}
          </Notice>
        )}
      </form>
    </Dialog>
  );
}
