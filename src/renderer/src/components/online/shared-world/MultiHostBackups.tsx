/*
 * Lists the backups of a shared world and runs the dialogs for creating, restoring and deleting
 * them. The entries come from the shared store, filtered by the cloud id. Creating one first
 * checks how the local world relates to the cloud copy, which leads either straight to the name
 * dialog or to a question before it; the answer is kept as the choice that the name dialog
 * receives. Restoring and deleting start in the table, which only reports the entry and the
 * question to the card.
 */
import { Plus, RotateCcw, Trash2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { CloudBackupEntry } from '#shared/types/backend-rows';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useBusy } from '../../../hooks/useBusy';
import { useDialogWork } from '../../../hooks/useDialogWork';
import { useSupabaseRealtime } from '../../../hooks/useSupabaseRealtime';
import { useTranslation } from '../../../locales/useTranslation';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { ButtonWithReason } from '../../ui/ButtonWithReason';
import { Card } from '../../ui/Card';
import { Table } from '../../ui/Table';
import { creatorOf, type EntryChoice, entriesOf } from './backup-entries';
import { BackupConflictDialog, UnsyncedBackupDialog } from './backup-questions';
import { handleBackupWorld, isSameAsCloud } from './cloud-transfers';
import { DeleteBackupDialog, RestoreBackupDialog } from './entry-dialogs';
import { MemberFace } from './MemberFace';
import { NameBackupDialog } from './NameBackupDialog';
import { backupObstacle } from './shared-world-state';
import type { SharedWorld } from './useSharedWorld';

const DATE = { year: 'numeric', month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const;

/** Named backups of the world in the cloud, which every member can restore. */
export function MultiHostBackups({ world }: { readonly world: SharedWorld }) {
  const { t } = useTranslation(['dashboard', 'common']);
  const { server, cloudServerId, row, worldState } = world;
  useSupabaseRealtime({ table: 'backups', options: { postSubscribeFetch: true } });
  const all = useSupabaseCacheStore(({ snapshot }) => snapshot.backups);
  // Filters again only when the cached list or the world changes, not each time a dialog opens.
  const entries = useMemo(() => entriesOf(all, cloudServerId), [all, cloudServerId]);
  const isRunning = useLiveStatus(server.id, ({ status }) => status === 'starting' || status === 'online');
  // One state for all five dialogs, so at most one is open, and opening the next one replaces the
  // question before it.
  const [open, setOpen] = useState<'unsynced' | 'conflict' | 'name' | 'restore' | 'delete'>();
  const [choice, setChoice] = useState<EntryChoice>({ cloudOnly: false, whileRunning: false });
  // Stays set after closing, so the restore and delete dialogs remain mounted with their entry
  // while they close.
  const [selected, setSelected] = useState<CloudBackupEntry>();
  const { isBusy, during } = useBusy();
  const obstacle = backupObstacle(worldState);
  const serverIds = { cloudServerId, serverId: server.id };

  const close = () => setOpen(undefined);
  // Held here and not in the dialog, because the create button also shows this work as loading.
  const creation = useDialogWork({ open: open === 'name', onClose: close });
  // Starts from both flags off each time, so that a choice from an earlier attempt can't leak into
  // this one. askName({ cloudOnly: true }) gives cloudOnly true and whileRunning false.
  const askName = (next: Partial<EntryChoice> = {}) => {
    setChoice({ cloudOnly: false, whileRunning: false, ...next });
    setOpen('name');
  };
  // Decides what to ask before the name, and the order of the checks matters. A starting or online
  // server goes straight to the name dialog, with neither the sync check nor the comparison. After
  // that come a world that is not synced, then a cloud row without a hash, and only then the
  // comparison of the files.
  const begin = async () => {
    if (isRunning) return askName({ whileRunning: true });
    // Only a synced world can be part of the backup; the user can still save the copy in the cloud.
    if (worldState.relation !== 'synced') return setOpen('unsynced');
    // Without a hash in the cloud there is nothing to compare the local files with.
    if (!row?.folder_hash) return askName();
    // Taken out of the row so that the callback below keeps the type that the check above has
    // narrowed.
    const { folder_hash } = row;
    await during(async () => {
      // Even a synced world can have changed files, hence the second question. If the comparison
      // throws, neither dialog opens.
      if (await isSameAsCloud(server, folder_hash)) askName();
      else setOpen('conflict');
    }, t('multiHost.toast.failedToCompareLocalServerContent'));
  };
  // Brings the cloud up to date from the conflict question. On success the name dialog takes over
  // with both flags off; otherwise the conflict dialog stays open, so the user can retry or back
  // up the cloud copy instead.
  const upload = async () => {
    const isDone = await during(() =>
      handleBackupWorld(server, cloudServerId, t('multiHost.toast.nothingToUploadMatch')),
    );
    if (isDone) askName();
  };
  // The entry has to be set as well as the question, because the dialogs for it are rendered only
  // once an entry is selected.
  const ask = (question: 'restore' | 'delete', entry: CloudBackupEntry) => {
    setSelected(entry);
    setOpen(question);
  };

  return (
    <Card className="min-w-0">
      <div className="flex items-center gap-3 py-3 pr-3 pl-4">
        <div className="min-w-0 flex-1">
          <h3 className="font-semibold">{t('multiHost.backups.title')}</h3>
          <p className="text-xs text-muted">{t('multiHost.backups.description')}</p>
        </div>
        <ButtonWithReason
          variant="soft"
          loading={isBusy || creation.isBusy}
          reason={obstacle && t(obstacle)}
          onClick={() => void begin()}
        >
          <Plus aria-hidden />
          {t('multiHost.backups.createBackupEntry')}
        </ButtonWithReason>
      </div>
      {entries.length > 0 ? (
        <EntryTable entries={entries} noRestore={worldState.holder && t('serverControl.inUse')} onAsk={ask} />
      ) : (
        <p className="border-t px-4 py-8 text-center text-muted">{t('multiHost.backups.noBackupsFound')}</p>
      )}
      <UnsyncedBackupDialog
        open={open === 'unsynced'}
        onOpenChange={close}
        onBackupCloudState={() => askName({ cloudOnly: true })}
      />
      <BackupConflictDialog
        open={open === 'conflict'}
        onOpenChange={close}
        isUploading={isBusy}
        onUpload={() => void upload()}
        onBackupCloudState={() => askName({ cloudOnly: true })}
      />
      <NameBackupDialog
        open={open === 'name'}
        onOpenChange={close}
        serverIds={serverIds}
        choice={choice}
        creation={creation}
      />
      {selected && (
        <>
          <RestoreBackupDialog
            entry={selected}
            open={open === 'restore'}
            onOpenChange={close}
            serverIds={serverIds}
          />
          <DeleteBackupDialog entry={selected} open={open === 'delete'} onOpenChange={close} />
        </>
      )}
    </Card>
  );
}

interface TableProps {
  readonly entries: readonly CloudBackupEntry[];
  /** Why no backup can be restored now. */
  readonly noRestore: string | undefined;
  readonly onAsk: (question: 'restore' | 'delete', entry: CloudBackupEntry) => void;
}

/**
 * Shows the entries as columns, or as two-line rows when space is short. Both forms share the same
 * buttons and the same date format.
 */
function EntryTable({ entries, noRestore, onAsk }: TableProps) {
  const { t, language } = useTranslation('dashboard');
  // Creating a formatter is costly, so one is kept for all rows until the language changes.
  const dates = useMemo(() => new Intl.DateTimeFormat(language, DATE), [language]);
  const snapshot = useSupabaseCacheStore((state) => state.snapshot);
  // Used for the narrow rows, and to find out whether the creator column is needed at all. It
  // passes a missing creator on instead of building a text around it.
  const creatorText = (entry: CloudBackupEntry) => {
    const creator = creatorOf(entry, snapshot);
    return creator && `${t('multiHost.backups.thCreatedBy')} ${creator.name}`;
  };
  // The creator of older backups is unknown.
  const hasCreators = entries.some((entry) => creatorText(entry) !== undefined);
  // The timestamp must be one that Date.parse understands, because format throws a RangeError for
  // NaN.
  const when = ({ timestamp }: CloudBackupEntry) => dates.format(Date.parse(timestamp));

  // The buttons fade out only on devices that can hover, and come back when the row is hovered or
  // a button has the focus; on touch screens they stay visible. A reason blocks restoring while
  // someone holds the world, but deleting has no such condition.
  const actions = (entry: CloudBackupEntry) => (
    <span className="flex justify-end gap-1 [@media(hover)]:not-group-hover:not-focus-within:opacity-0">
      <ButtonWithReason
        square
        variant="quiet"
        title={noRestore ? undefined : t('multiHost.backups.restoreBackupTooltip')}
        aria-label={t('multiHost.backups.restoreBackupTooltip')}
        reason={noRestore}
        onClick={() => onAsk('restore', entry)}
      >
        <RotateCcw aria-hidden />
      </ButtonWithReason>
      <ButtonWithReason
        square
        variant="quiet"
        title={t('multiHost.backups.deleteBackupTooltip')}
        aria-label={t('multiHost.backups.deleteBackupTooltip')}
        onClick={() => onAsk('delete', entry)}
      >
        <Trash2 aria-hidden />
      </ButtonWithReason>
    </span>
  );
  return (
    <Table
      className="border-t px-1"
      label={t('multiHost.backups.title')}
      rows={entries}
      rowKey={({ id }) => id}
      columns={[
        {
          id: 'name',
          header: t('multiHost.backups.thName'),
          cell: ({ name }) => (
            <span title={name} className="selectable font-medium">
              {name}
            </span>
          ),
        },
        {
          id: 'date',
          header: t('multiHost.backups.thDate'),
          width: 'w-44',
          cell: (entry) => <span className="text-muted tabular-nums">{when(entry)}</span>,
        },
        ...(hasCreators
          ? [
              {
                id: 'creator',
                header: t('multiHost.backups.thCreatedBy'),
                width: 'w-40',
                cell: (entry: CloudBackupEntry) => <Creator entry={entry} />,
              },
            ]
          : []),
        { id: 'actions', align: 'end', width: 'w-24', cell: actions },
      ]}
      narrow={{
        below: 600,
        // Filtering out the missing parts avoids a dangling separator: an entry without a creator
        // shows its date alone, others show "date · creator".
        row: (entry) => (
          <div className="flex items-center gap-3">
            <div className="min-w-0 flex-1">
              <p title={entry.name} className="selectable truncate font-medium">
                {entry.name}
              </p>
              <p className="truncate text-xs text-muted">
                {[when(entry), creatorText(entry)].filter(Boolean).join(' · ')}
              </p>
            </div>
            {actions(entry)}
          </div>
        ),
      }}
    />
  );
}

/**
 * The column appears as soon as one entry has a creator, so the remaining entries need the dash.
 */
function Creator({ entry }: { readonly entry: CloudBackupEntry }) {
  const snapshot = useSupabaseCacheStore((state) => state.snapshot);
  const creator = creatorOf(entry, snapshot);
  if (!creator) return <span className="text-muted">-</span>;
  const { userId, name } = creator;
  // A creator can have a name without a user id; then the name stands without a picture.
  return (
    <span className="flex items-center gap-2 text-muted">
      {userId && <MemberFace userId={userId} name={name} size="small" className="size-5" />}
      <span title={name} className="truncate">
        {name}
      </span>
    </span>
  );
}
