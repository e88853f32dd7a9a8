/*
 * Lets the user choose a modpack file by dropping it on a card or through a dialog, and shows the
 * details of the pack once the store has a path for it. Both ways end in the same choose function,
 * which also supplies the reading state and the problem shown below. The drop area stays after a
 * choice, in a smaller form, so that another file can replace the pack.
 */
import { FileArchive } from 'lucide-react';
import { type DragEvent, useState } from 'react';
import { cx } from '../../../../lib/cx';
import { failureText } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { Button } from '../../../ui/Button';
import { Card } from '../../../ui/Card';
import { Notice } from '../../../ui/Notice';
import { ChosenPackCard } from './ChosenPackCard';
import { useOwnPack } from './useOwnPack';

/** A modpack on this computer, which the user drops here or picks in a dialog. */
export function OwnPack() {
  const { t } = useTranslation('setup');
  // Selects a plain boolean, so this component renders again when a pack appears or disappears,
  // not on each change of the configuration.
  const isChosen = useServerConfigStore(({ config }) => Boolean(config.modpackPath));
  const { isReading, problem, choose } = useOwnPack();
  const [isOver, setIsOver] = useState(false);

  const drag = (event: DragEvent) => {
    // Dragged text or links are ignored: without preventDefault the browser does not accept a drop
    // here, and the card is not highlighted.
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
    setIsOver(true);
  };
  const drop = (event: DragEvent) => {
    // Without this, the browser would handle the file itself, for example by opening it in place
    // of the app.
    event.preventDefault();
    setIsOver(false);
    // Only the first file counts if several are dropped. If there is none, file is undefined and
    // nothing happens.
    const [file] = event.dataTransfer.files;
    const path = file && host().files.getLocalPath(file);
    // Called with a path, choose takes that file; the button calls it without one to let the user
    // pick. A file without a local path is ignored.
    if (path) void choose(path);
  };

  return (
    <>
      {isChosen && <ChosenPackCard />}
      <Card
        onDragOver={drag}
        onDragLeave={() => setIsOver(false)}
        onDrop={drop}
        className={cx(
          'flex flex-col items-center justify-center gap-4 border-dashed p-6 text-center shadow-none transition-colors',
          isOver ? 'border-accent bg-accent-soft' : 'border-line-strong',
          !isChosen && 'flex-1',
        )}
      >
        {!isChosen && (
          <span className="grid size-12 place-items-center rounded-xl bg-raised text-muted">
            <FileArchive aria-hidden className="size-6" />
          </span>
        )}
        <div className="flex max-w-md flex-col gap-1">
          <p className="font-medium">{t('setup.modpack.upload.dropPack')}</p>
          <p className="text-xs text-balance text-muted">{t('setup.modpack.upload.serverpackTooltipDesc')}</p>
        </div>
        <Button variant={isChosen ? 'soft' : 'main'} loading={isReading} onClick={() => void choose()}>
          {t('setup.modpack.upload.selectFile')}
        </Button>
      </Card>
      {problem !== undefined && (
        <Notice tone="error" title={t('setup.modpack.uploadError')}>
          {failureText(problem)}
        </Notice>
      )}
    </>
  );
}
