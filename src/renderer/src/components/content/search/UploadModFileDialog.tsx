/*
 * Lets the user collect ".jar" files by dropping or picking them, then hands the whole list to
 * `onUpload`. Both ways of adding files go through `take`, which filters them and skips paths that
 * are already listed. The list lives here until the dialog closes or an upload succeeds. While an
 * upload runs, closing and removing are blocked, but files can still be added, so `finish` takes
 * out only those that were uploaded.
 */
import { FileUp, X } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { useBusy } from '../../../hooks/useBusy';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { cx } from '../../../lib/cx';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { IconButton } from '../../ui/IconButton';
import { JarPicker } from './JarPicker';
import { isJar, newJars, useFileDrop } from './jar-files';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  /** If it throws, the user sees the reason and the files stay in the list. */
  readonly onUpload: (files: readonly File[]) => void | Promise<void>;
  /**
   * Changes only the wording of the dialog; the files are handled in the same way.
   */
  readonly isPlugin?: boolean;
}

/**
 * The path identifies a file in the list, both for finding duplicates and as the React key,
 * because two files from different folders can have the same name.
 */
const pathOf = (file: File) => host().files.getLocalPath(file);

/** Collects the user's own ".jar" files and adds them all at once. */
export function UploadModFileDialog({ open, onOpenChange, onUpload, isPlugin = false }: Props) {
  const { t } = useTranslation(['dashboard', 'setup']);
  const [files, setFiles] = useState<readonly File[]>([]);
  const { isBusy: isRunning, during } = useBusy();
  const entityType = isPlugin ? 'plugin' : 'mod';

  // Given "a.jar" and "notes.txt", it lists "a.jar" and says nothing; given only "notes.txt", it
  // shows the error. If all the ".jar" files are listed already, the list stays as it is, also
  // without a message. The updater function reads the latest list, so two quick drops do not
  // overwrite each other.
  const take = (given: readonly File[]) => {
    // Other files are left out without a message, because the list shows what was taken.
    if (given.some(isJar)) return setFiles((listed) => [...listed, ...newJars(given, listed.map(pathOf))]);
    toast.error(t('dashboard.mods.uploadModFileDialog.invalidFormat'), {
      description: t('dashboard.mods.uploadModFileDialog.jarOnly'),
    });
  };
  const { isOver, dropTarget } = useFileDrop(take);
  // Every way for the user to close the dialog goes through here. A running upload ignores the
  // request, since closing would clear the list that the upload still needs if it fails. Closing
  // otherwise empties the list, so the next opening starts fresh.
  const change = (next: boolean) => {
    if (isRunning) return;
    if (!next) setFiles([]);
    onOpenChange(next);
  };
  /** Files that the user has added meanwhile stay in the list. */
  const finish = useStableCallback((uploaded: readonly File[]) => {
    // `uploaded` is the list from the moment of the click, while `files` must be the current one.
    // If [a, b] were uploaded and c was added meanwhile, [c] remains and the dialog stays open.
    // The comparison is by object, which works because the list keeps the same `File` objects.
    const rest = files.filter((file) => !uploaded.includes(file));
    setFiles(rest);
    // This calls the owner directly because it still happens within the upload, when `change`
    // would ignore the request. The list is already empty, so nothing is left to clear.
    if (rest.length === 0) onOpenChange(false);
  });
  const upload = () =>
    during(
      async () => {
        // If this throws, `finish` is skipped, and that is what keeps the files listed for another
        // try.
        await onUpload(files);
        finish(files);
      },
      t('dashboard.mods.uploadModFileDialog.failedToUpload', { entityType }),
    );

  return (
    <Dialog
      open={open}
      onOpenChange={change}
      title={t(
        isPlugin
          ? 'dashboard.mods.uploadModFileDialog.uploadPlugins'
          : 'dashboard.mods.uploadModFileDialog.uploadMods',
      )}
      description={t('dashboard.mods.uploadModFileDialog.description', { entityType })}
      footer={
        <>
          <Button variant="quiet" disabled={isRunning} onClick={() => change(false)}>
            {t('dashboard.mods.uploadModFileDialog.cancel')}
          </Button>
          <Button
            variant="main"
            disabled={files.length === 0}
            loading={isRunning}
            onClick={() => void upload()}
          >
            {isRunning
              ? t('dashboard.mods.uploadModFileDialog.uploading')
              : files.length > 0
                ? t('dashboard.mods.uploadModFileDialog.uploadWithCount', { count: files.length })
                : t('dashboard.mods.uploadModFileDialog.upload')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4 pt-3">
        <div {...dropTarget}>
          <JarPicker onFiles={take}>
            <button
              type="button"
              className={cx(
                'flex w-full flex-col items-center gap-1 rounded-xl border border-dashed px-4 py-7 text-center transition-colors',
                isOver ? 'border-accent bg-accent-soft' : 'border-line-strong hover:bg-raised/50',
              )}
            >
              <FileUp aria-hidden className="mb-1 size-6 text-muted" />
              <span className="font-medium">{t('dashboard.mods.uploadModFileDialog.dropPrompt')}</span>
              <span className="text-xs text-muted">
                {t('dashboard.mods.uploadModFileDialog.onlyJarSupported')}
              </span>
            </button>
          </JarPicker>
        </div>
        {files.length > 0 && (
          <section>
            <h3 className="mb-1 text-xs font-medium text-muted">
              {t('dashboard.mods.uploadModFileDialog.selectedFiles', { count: files.length })}
            </h3>
            <ul>
              {files.map((file) => (
                <li key={pathOf(file)} className="flex items-center gap-2 border-b py-1 last:border-b-0">
                  <span title={file.name} className="min-w-0 flex-1 truncate">
                    {file.name}
                  </span>
                  <IconButton
                    size="small"
                    label={t('setup.modlike.remove', { name: file.name })}
                    disabled={isRunning}
                    onClick={() => setFiles((listed) => listed.filter((other) => other !== file))}
                  >
                    <X aria-hidden />
                  </IconButton>
                </li>
              ))}
            </ul>
          </section>
        )}
      </div>
    </Dialog>
  );
}
