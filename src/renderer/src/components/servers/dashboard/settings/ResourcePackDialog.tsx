/*
 * Lets the user manage the resource pack of a server in one dialog with three views: the current
 * pack, the choice of a file, and a running upload. The view follows from `pack`, `wantsOther` and
 * `progress`, and the footer switches with it. A chosen file is examined by `useResourcePackFile`
 * first, and the upload can start only once that has found a pack. The host does the upload and
 * removal and reports progress through events, while the dialog itself sets the start and the end
 * of the progress. These actions take effect at once and don't wait for the settings' save button.
 */
import { Upload, X } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import type { ResourcePackUploadProgress } from '#shared/types/contract/servers/resource-packs';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ResourcePackRecord, ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../../hooks/server-hooks';
import { showSettingsSaved } from '../../../../hooks/show-settings-saved';
import { cx } from '../../../../lib/cx';
import { toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { useFileDrop } from '../../../content/search/jar-files';
import { Badge } from '../../../ui/Badge';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { IconButton } from '../../../ui/IconButton';
import { Notice } from '../../../ui/Notice';
import { Progress } from '../../../ui/Progress';
import { Spinner } from '../../../ui/Spinner';
import { PackIcon } from './PackIcon';
import { formatBytes, percentOf } from './pack-rules';
import { useResourcePackFile } from './useResourcePackFile';

interface Props {
  readonly open: boolean;
  readonly onClose: () => void;
  readonly server: Pick<ServerRecord, 'id' | 'lastStartedAt'>;
  /** The pack that players receive after the server's next start. */
  readonly pack: ResourcePackRecord | undefined;
}

/** The progress of an upload; undefined while none is running. */
function useUploadProgress(serverId: string) {
  // The server's id is left out, because it serves just to pick the matching events and the dialog
  // has none to add when it starts the progress itself.
  const [progress, setProgress] = useState<Omit<ResourcePackUploadProgress, 'serverId'>>();
  // Listens as long as the component is mounted, not just during an upload. The value returned by
  // `on` becomes the effect's cleanup, which React runs when the id changes or the component goes
  // away.
  useEffect(
    () =>
      host().ipc.on(IPC_CHANNELS.RESOURCE_PACK_UPLOAD_PROGRESS, (update) => {
        // Late events after the end of the upload are ignored.
        if (update.serverId === serverId) setProgress((running) => running && update);
      }),
    [serverId],
  );
  // The setter is handed out because events can't begin or end the progress: `upload` sets the
  // first value and clears the last one.
  return [progress, setProgress] as const;
}

/** Adds, replaces or removes the resource pack of a server. */
export function ResourcePackDialog({ open, onClose, server, pack }: Props) {
  const { t } = useTranslation(['dashboard', 'common']);
  const { id: serverId, lastStartedAt = 0 } = server;
  const isRunning = useLiveStatus(serverId, ({ status }) => status === 'online') ?? false;
  // A pack is waiting for a restart if the server is online and the pack was uploaded after the
  // last start. With a start at 1000 and an upload at 2000 it is waiting; after a new start at
  // 3000 it is active. For a server that isn't online the pack counts as active, since the next
  // start will use it. Both times must be in milliseconds, as `Date.parse` returns them.
  const isActive = !(isRunning && pack && Date.parse(pack.uploadedAt) > lastStartedAt);
  // Set when the user wants to replace an existing pack; without a pack, the file choice is shown
  // anyway.
  const [wantsOther, setWantsOther] = useState(false);
  // Removal takes two clicks: the first sets "asked" and shows the warning, the second sets
  // "running" and calls the host.
  const [removal, setRemoval] = useState<'asked' | 'running'>();
  const [progress, setProgress] = useUploadProgress(serverId);
  const chosen = useResourcePackFile();
  // TypeScript narrows `pack` through this constant, which is why the view below can use `pack`
  // without checking it again.
  const isManaging = pack !== undefined && !wantsOther && !progress;

  // Leaves `progress` alone, because `finish` also runs at the end of a successful upload, where
  // the `finally` block of `upload` clears it.
  const reset = () => {
    setWantsOther(false);
    setRemoval(undefined);
    chosen.clear();
  };
  // The dialog stays mounted when it closes, so without the reset it would open again with the old
  // choice and view.
  const finish = () => {
    reset();
    onClose();
  };
  // The dialog cannot close during an upload, but the user can cancel it.
  const close = () => progress || finish();

  // Success closes the dialog. After a failure or a cancelled upload the chosen file is kept, so
  // the user can start again without picking it once more.
  const upload = async () => {
    if (!chosen.pack?.found) return;
    const { path: filePath, name, size, found } = chosen.pack;
    // Must come before the call to the host, because progress events are ignored while the
    // progress is undefined. The size found in the examination is preferred to the size of the
    // chosen file.
    setProgress({ phase: 'preparing', loaded: 0, total: found.size ?? size });
    try {
      const answer = await host().ipc.invoke(IPC_CHANNELS.RESOURCE_PACK_UPLOAD, { serverId, filePath });
      if (answer.success) {
        // `pack` is still the pack from before the upload here, so it tells whether this was a
        // replacement or a first upload.
        showSettingsSaved(
          serverId,
          t(pack ? 'resourcePackDialog.packReplaced' : 'resourcePackDialog.packUploaded'),
          t('resourcePackDialog.packActive', { name: found.packName || name }),
        );
        // Calls `finish` and not `close`, since `close` does nothing while a progress is set, and
        // it is cleared only afterwards.
        finish();
      } else if ('cancelled' in answer) toast(t('resourcePackDialog.uploadCancelled'));
      else throw answer;
    } catch (problem) {
      toastFailure(t('resourcePackDialog.uploadFailed'), problem);
    } finally {
      // Runs on success, failure and cancellation alike; otherwise the dialog would stay locked in
      // the upload view.
      setProgress(undefined);
    }
  };
  const remove = async () => {
    setRemoval('running');
    try {
      const answer = await host().ipc.invoke(IPC_CHANNELS.RESOURCE_PACK_REMOVE, { serverId });
      // The whole answer is thrown, so a refusal by the host and a failed call end in the same
      // message.
      if (!answer.success) throw answer;
      showSettingsSaved(
        serverId,
        t('resourcePackDialog.packRemoved'),
        t('resourcePackDialog.packRemovedDesc'),
      );
      finish();
    } catch (problem) {
      // Goes back to the first step, so another attempt needs a new confirmation.
      setRemoval(undefined);
      toastFailure(t('resourcePackDialog.removePack'), problem);
    }
  };

  // Cancelling an upload merely sends a request: the view changes when the call in `upload` gets
  // its answer, and a failure of the request itself is dropped. In the file view, the quiet button
  // leads back to the existing pack if there is one and closes the dialog otherwise.
  const footer = progress ? (
    <Button
      onClick={() =>
        void host()
          .ipc.invoke(IPC_CHANNELS.RESOURCE_PACK_UPLOAD_CANCEL, { serverId })
          .catch(() => {})
      }
    >
      {t('resourcePackDialog.cancelUpload')}
    </Button>
  ) : isManaging ? (
    <Button variant="quiet" onClick={close}>
      {t('resourcePackDialog.close')}
    </Button>
  ) : (
    <>
      <Button variant="quiet" onClick={pack ? reset : close}>
        {t(pack ? 'resourcePackDialog.back' : 'resourcePackDialog.close')}
      </Button>
      <Button variant="main" disabled={!chosen.pack?.found} onClick={() => void upload()}>
        {t(pack ? 'resourcePackDialog.replacePack' : 'resourcePackDialog.uploadPack')}
      </Button>
    </>
  );

  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && close()}
      title={t(pack ? 'resourcePack.title' : 'resourcePackDialog.uploadTitle')}
      description={t(pack ? 'resourcePackDialog.manageDesc' : 'resourcePackDialog.uploadDesc')}
      footer={footer}
    >
      <div className="flex flex-col gap-3 pt-2">
        {progress && <UploadProgress progress={progress} />}
        {isManaging && (
          <>
            <PackLine
              icon={pack.iconDataUri}
              name={pack.packName}
              details={`${pack.fileName} · ${formatBytes(pack.size)}`}
              end={
                isActive ? (
                  <Badge tone="online">{t('resourcePack.active')}</Badge>
                ) : (
                  <Badge tone="starting">{t('resourcePack.afterRestart')}</Badge>
                )
              }
            />
            {removal && <Notice tone="warning" title={t('resourcePackDialog.willDelete')} />}
            <div className="flex gap-2">
              <Button disabled={removal === 'running'} onClick={() => setWantsOther(true)}>
                {t('resourcePackDialog.uploadNewPack')}
              </Button>
              {removal ? (
                <>
                  <Button variant="danger" loading={removal === 'running'} onClick={() => void remove()}>
                    {t(
                      removal === 'running'
                        ? 'resourcePackDialog.removing'
                        : 'resourcePackDialog.confirmRemove',
                    )}
                  </Button>
                  <Button
                    variant="quiet"
                    disabled={removal === 'running'}
                    onClick={() => setRemoval(undefined)}
                  >
                    {t('common.cancel')}
                  </Button>
                </>
              ) : (
                <Button variant="quietDanger" onClick={() => setRemoval('asked')}>
                  {t('resourcePackDialog.removePack')}
                </Button>
              )}
            </div>
          </>
        )}
        {!isManaging && !progress && (
          <>
            {pack && (
              <p className="text-muted">{t('resourcePackDialog.willReplace', { name: pack.packName })}</p>
            )}
            <DropZone {...chosen} />
          </>
        )}
      </div>
    </Dialog>
  );
}

interface PackLineProps {
  readonly icon: string | undefined;
  readonly name: string;
  readonly details?: string;
  readonly end: ReactNode;
}

/**
 * Used both for the stored pack and for a newly chosen one; `end` holds what differs between them,
 * such as badges and buttons. Long names are cut off and don't push `end` out of the row.
 */
function PackLine({ icon, name, details, end }: PackLineProps) {
  return (
    <div className="flex items-center gap-3 rounded-lg border bg-surface p-2">
      <PackIcon source={icon} />
      <div className="min-w-0 flex-1">
        <p className="truncate font-medium">{name}</p>
        {details && <p className="truncate text-xs text-muted">{details}</p>}
      </div>
      {end}
    </div>
  );
}

/**
 * Takes a file by drop or through the system's file picker, and both ways lead to `take`. The
 * large button shows a spinner while the file is examined; the result appears below it as a pack
 * line or as an error.
 */
function DropZone({ pack, error, choose, clear }: ReturnType<typeof useResourcePackFile>) {
  const { t } = useTranslation('dashboard');
  const input = useRef<HTMLInputElement>(null);
  // Uses the first file and ignores the rest. An empty list, as after a cancelled picker, leaves
  // the earlier choice in place.
  const take = ([file]: readonly File[]) => void (file && choose(file));
  const { isOver, dropTarget } = useFileDrop(take);
  // A chosen pack without `found` is still being examined, which is also why the upload button is
  // disabled until then.
  const isLooking = pack !== undefined && !pack.found;
  return (
    <>
      <input
        ref={input}
        type="file"
        accept=".zip"
        hidden
        onChange={({ target }) => {
          // The files must be copied before the next line, because clearing the input's value also
          // empties its file list.
          const files = [...(target.files ?? [])];
          target.value = ''; // lets the user pick the same file again
          take(files);
        }}
      />
      <button
        type="button"
        {...dropTarget}
        onClick={() => input.current?.click()}
        className={cx(
          'flex min-h-34 w-full flex-col items-center justify-center gap-1 rounded-xl border border-dashed px-4 text-center transition-colors',
          isOver
            ? 'border-accent bg-accent-soft'
            : error
              ? 'border-danger'
              : 'border-line-strong hover:bg-raised/50',
        )}
      >
        {isLooking ? (
          <>
            <Spinner />
            <span>{t('resourcePackDialog.validating', { name: pack.name })}</span>
          </>
        ) : (
          <>
            <Upload aria-hidden className="mb-1 size-6 text-muted" />
            <span className="font-medium">{t('resourcePackDialog.dragDrop')}</span>
            <span className="text-xs text-muted">{t('resourcePackDialog.zipMax')}</span>
            <span className="mt-1 text-xs font-medium text-accent">
              {t('resourcePackDialog.browseFiles')}
            </span>
          </>
        )}
      </button>
      {pack?.found && (
        <PackLine
          icon={pack.found.iconDataUri}
          name={pack.found.packName || pack.name}
          details={`${pack.name} · ${formatBytes(pack.found.size ?? pack.size)}`}
          end={
            <>
              <Badge tone="online">{t('resourcePackDialog.validPack')}</Badge>
              <IconButton size="small" label={t('aria.clearSelectedFile')} onClick={clear}>
                <X />
              </IconButton>
            </>
          }
        />
      )}
      {error && <Notice tone="error" title={error} />}
    </>
  );
}

/**
 * Shows the same percentage as text and as a bar. The line with the bytes is left out while the
 * total is 0, when it would tell nothing.
 */
function UploadProgress({ progress }: { readonly progress: Omit<ResourcePackUploadProgress, 'serverId'> }) {
  const { t } = useTranslation('dashboard');
  // An update without part numbers counts as one single part, so the label doesn't mention parts.
  const { phase, loaded, total, partIndex = 1, partCount = 1 } = progress;
  // Outside the "uploading" phase the phase's name is part of the text key: "preparing" reads
  // `resourcePackDialog.preparing`. A new phase therefore needs a text of that name. During the
  // upload, part 2 of 5 gives the label with both numbers.
  const label =
    phase !== 'uploading'
      ? t(`resourcePackDialog.${phase}`)
      : partCount > 1
        ? t('resourcePackDialog.uploadingChunk', { current: partIndex, total: partCount })
        : t('resourcePackDialog.uploading');
  const percent = percentOf(progress);
  return (
    <div className="flex flex-col gap-2">
      <p className="flex items-center gap-2">
        <Spinner />
        <span className="min-w-0 flex-1 truncate">{label}</span>
        <span className="tabular-nums">{percent}%</span>
      </p>
      <Progress label={label} value={percent} />
      {total > 0 && (
        <p className="text-xs text-muted tabular-nums">
          {t('resourcePackDialog.progressBytes', { loaded: formatBytes(loaded), total: formatBytes(total) })}
        </p>
      )}
    </div>
  );
}
