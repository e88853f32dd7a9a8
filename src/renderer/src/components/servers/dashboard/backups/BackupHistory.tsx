/*
 * Lists a server's backups, with buttons to restore or delete each one. The card picks one of four
 * views from the live list: the table, a note that there are no backups, a failure with a retry,
 * or placeholders while loading. The table starts with a few rows and draws more as its end comes
 * near. The buttons only pass a question and a backup to `onAsk`, and the parent shows the dialog.
 * A custom comparison in `memo` spares the list a render when the parent renders for other
 * reasons.
 */
import { FolderOpen, History, Trash2 } from 'lucide-react';
import { memo, useMemo } from 'react';
import type { BackupInfo } from '#shared/types/control/backups';
import { useIncrementalRows } from '../../../../hooks/useIncrementalRows';
import type { LiveList } from '../../../../hooks/useLiveList';
import { failureText } from '../../../../lib/failure-text';
import { useTranslation } from '../../../../locales/useTranslation';
import { Badge } from '../../../ui/Badge';
import { Button } from '../../../ui/Button';
import { Card } from '../../../ui/Card';
import { EmptyState } from '../../../ui/EmptyState';
import { FailedState } from '../../../ui/FailedState';
import { IconButton } from '../../../ui/IconButton';
import { Skeleton } from '../../../ui/Skeleton';
import { Table } from '../../../ui/Table';
import { openBackupsFolder } from './backup-work';

/** Enough for a typical window; rendering only these first makes the tab open fast. */
const INITIAL_COUNT = 12;
/**
 * Includes the seconds, so that two backups made in the same minute can be told apart.
 */
const DATE = {
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
  second: '2-digit',
} as const;

interface Props {
  /**
   * Missing `items` means that no list has arrived, while an empty array means that there are no
   * backups. The views keep the two cases apart.
   */
  readonly backups: LiveList<BackupInfo>;
  readonly location: string;
  /**
   * Has to keep working when it is an old one: the comparison in `memo` does not look at it, so a
   * new function alone would not reach the buttons. The parent therefore wraps it in
   * `useStableCallback`. A new `retry` does not cause a render either.
   */
  readonly onAsk: (question: 'restore' | 'delete', backup: BackupInfo) => void;
}

/** All backups, the newest first. */
export const BackupHistory = memo(
  function BackupHistory({ backups: { items, problem, retry }, location, onAsk }: Props) {
    // The order of the checks matters. Items win over a problem, so a list that is present stays
    // on screen even if a problem is reported beside it. The failure appears only when there is no
    // list, and the placeholders only when there is neither.
    const { t } = useTranslation('dashboard');
    return (
      <Card className="min-w-0">
        <div className="flex items-center gap-3 p-4 pb-2">
          <div className="min-w-0 flex-1">
            <h3 className="font-semibold">{t('backups.history')}</h3>
            <p className="text-xs text-muted">{t('backups.historyDesc')}</p>
          </div>
          {items && items.length > 0 && (
            <Button variant="quiet" onClick={() => void openBackupsFolder(location)}>
              <FolderOpen aria-hidden />
              {t('backups.openFolder')}
            </Button>
          )}
        </div>
        {items && items.length > 0 ? (
          <BackupTable backups={items} onAsk={onAsk} />
        ) : items ? (
          <EmptyState title={t('backups.noBackupsYet')} description={t('backups.noBackupsDesc')} />
        ) : problem ? (
          <FailedState title={t('common.error')} description={failureText(problem)} onRetry={retry} />
        ) : (
          <div className="flex flex-col gap-4 p-4">
            <Skeleton className="h-4 w-2/3" />
            <Skeleton className="h-4 w-1/2" />
            <Skeleton className="h-4 w-3/5" />
          </div>
        )}
      </Card>
    );
  },
  (before, now) =>
    before.backups.items === now.backups.items &&
    before.backups.problem === now.backups.problem &&
    before.location === now.location,
);

function BackupTable({ backups, onAsk }: { readonly backups: readonly BackupInfo[] } & Pick<Props, 'onAsk'>) {
  const { t, language } = useTranslation('dashboard');
  // `drawn` holds the rows to render now, beginning with 12, and the hook watches the element
  // behind `endRef` to add more. Of 30 backups, 18 are thus left for later. Nothing here sorts, so
  // `backups` must already come with the newest first.
  const { drawn, endRef } = useIncrementalRows(backups, INITIAL_COUNT);
  // Creating a formatter costs much more than using it, so all rows share one until the language
  // changes.
  const dates = useMemo(() => new Intl.DateTimeFormat(language, DATE), [language]);

  // Serves both the actions column and the narrow row. The labels are the same for each backup, so
  // `aria-description` adds the name to tell a screen reader user which one a button belongs to.
  const actions = (backup: BackupInfo) => (
    <span className="flex justify-end gap-1">
      <IconButton
        label={t('backups.restoreTitle')}
        aria-description={backup.name}
        onClick={() => onAsk('restore', backup)}
      >
        <History aria-hidden />
      </IconButton>
      <IconButton
        label={t('backups.deleteAction')}
        aria-description={backup.name}
        onClick={() => onAsk('delete', backup)}
      >
        <Trash2 aria-hidden />
      </IconButton>
    </span>
  );
  // Any type other than 'automatic' gets the manual badge, including one added later.
  const type = (backup: BackupInfo) =>
    backup.type === 'automatic' ? (
      <Badge>{t('backups.typeAutomatic')}</Badge>
    ) : (
      <Badge tone="accent">{t('backups.typeManual')}</Badge>
    );

  // The wrapper is `relative` so that the marker at the end can be placed against the bottom of
  // the list. The marker is 24rem high and lies over the last rows, so it must ignore the pointer,
  // or the buttons under it could not be clicked.
  return (
    <div className="relative">
      <Table
        className="px-1"
        label={t('backups.history')}
        rows={drawn}
        rowKey={({ id }) => id}
        columns={[
          {
            id: 'name',
            header: t('backups.colName'),
            cell: ({ name }) => (
              <span title={name} className="selectable">
                {name}
              </span>
            ),
          },
          {
            id: 'date',
            header: t('backups.colDate'),
            width: 'w-44',
            cell: ({ ts }) => <span className="text-muted tabular-nums">{dates.format(ts)}</span>,
          },
          {
            id: 'size',
            header: t('backups.colSize'),
            align: 'end',
            width: 'w-24',
            cell: ({ size }) => <span className="whitespace-nowrap text-muted tabular-nums">{size}</span>,
          },
          { id: 'type', header: t('backups.colType'), width: 'w-26', cell: type },
          { id: 'actions', header: t('backups.colActions'), align: 'end', width: 'w-24', cell: actions },
        ]}
        narrow={{
          below: 640,
          // Replaces the columns below a width of 640, with the date and size under the name. It
          // reuses `type` and `actions`, so a change to either shows in both layouts.
          row: (backup) => (
            <div className="flex items-center gap-3">
              <div className="min-w-0 flex-1">
                <p title={backup.name} className="selectable truncate">
                  {backup.name}
                </p>
                <p className="truncate text-xs text-muted">
                  {dates.format(backup.ts)} · {backup.size}
                </p>
              </div>
              {type(backup)}
              {actions(backup)}
            </div>
          ),
        }}
      />
      {/* Extends above the end of the list, so that more backups appear before the user reaches it. */}
      <div ref={endRef} className="pointer-events-none absolute inset-x-0 bottom-0 h-96" />
    </div>
  );
}
