/*
 * Shows the first waiting question about a world with two differing copies and hands the chosen
 * copy to that question's start function. The questions live in a shared store, and answering,
 * cancelling and dismissing all end the current one there. The parent is told to close the dialog
 * only when no question is left, so several questions can follow each other in the same open
 * dialog.
 */
import { Download, Play } from 'lucide-react';
import { Fragment, useEffect } from 'react';
import { useLiveStatus, useServerInfo } from '../../../hooks/server-hooks';
import { useTranslation } from '../../../locales/useTranslation';
import { endQuestion, useUnsentPlay } from '../../../stores/unsent-play';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Choices } from './Choices';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Asks which copy of a world to continue, after it was played both here and elsewhere. */
export function ServerHashConflictDialog({ open, onOpenChange }: Props) {
  const { t } = useTranslation('common');
  // Undefined when no question waits; the server hooks below then get null.
  const [question] = useUnsentPlay(({ questions }) => questions);
  const serverId = question?.serverId ?? null;
  const serverName = useServerInfo(serverId, ({ name }) => name);
  // Every status except offline counts, so the question also ends while the server is still
  // starting. An unknown status counts as not running and leaves the question open.
  const isUp = useLiveStatus(serverId, ({ status }) => status !== 'offline') ?? false;
  // The server was started in another way, so the question is answered.
  useEffect(() => {
    if (isUp) endQuestion();
  }, [isUp]);
  useEffect(() => {
    // The parent owns the open flag, so it is changed in an effect and not during rendering.
    if (open && !question) onOpenChange(false);
  }, [open, question, onOpenChange]);
  // The start function is called before the question is ended. Cancelling skips this function, so
  // nothing is started.
  const choose = (world: 'cloud' | 'local') => {
    question?.start(world);
    endQuestion();
  };
  return (
    <Dialog
      open={open}
      onOpenChange={endQuestion}
      width="medium"
      title={t('hashConflict.title')}
      description={serverName ? t('hashConflict.descNamed', { serverName }) : t('hashConflict.descUnnamed')}
      footer={
        // New buttons for each question, so that a double click cannot answer the next one too.
        <Fragment key={serverId}>
          <Button variant="quiet" onClick={endQuestion}>
            {t('common.cancel')}
          </Button>
          <Button variant="main" onClick={() => choose('cloud')}>
            <Download aria-hidden />
            {t('hashConflict.overrideBtn')}
          </Button>
          <Button onClick={() => choose('local')}>
            <Play aria-hidden className="fill-current" />
            {t('hashConflict.continueBtn')}
          </Button>
        </Fragment>
      }
    >
      <Choices
        title={t('hashConflict.chooseProceed')}
        choices={[
          [t('hashConflict.continueLocal'), t('hashConflict.continueLocalDesc')],
          [t('hashConflict.overrideCloud'), t('hashConflict.overrideCloudDesc')],
          [t('hashConflict.cancelLabel'), t('hashConflict.cancelDesc')],
        ]}
      />
    </Dialog>
  );
}
