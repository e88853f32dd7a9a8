/*
 * Shows the state of a shared world as a title and a sentence, compares the copy here with the one
 * in the cloud, and offers the upload and the download. The status, the relation of the copies and
 * the obstacles to a transfer are all derived from the same world state, so the three parts of the
 * card agree. A transfer passes through one shared gate that allows a single one at a time. A
 * download that would replace unsent play is stopped first and continues only after a
 * confirmation.
 */
import {
  ArrowLeft,
  ArrowRight,
  Check,
  Cloud,
  CloudDownload,
  CloudUpload,
  Equal,
  FolderX,
  Hourglass,
  type LucideIcon,
  Monitor,
} from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { parseMeaningfulLastUploadedMs } from '#shared/rules/last-upload';
import { whileBusy } from '../../../hooks/useBusy';
import { cx } from '../../../lib/cx';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { ButtonWithReason } from '../../ui/ButtonWithReason';
import { Card } from '../../ui/Card';
import { ConfirmDialog } from './ConfirmDialog';
import { downloadWorld, handleBackupWorld, isSameAsCloud } from './cloud-transfers';
import { MemberFace } from './MemberFace';
import { downloadObstacle, type MultihostStatusState, statusOf, uploadObstacle } from './shared-world-state';
import { type SharedWorld, usernameOf } from './useSharedWorld';

/**
 * A claimed world has no icon because the face of its host is shown in that place.
 */
const ICONS: Readonly<Record<Exclude<MultihostStatusState, 'claimed'>, LucideIcon>> = {
  waitingForHost: Hourglass,
  missing: FolderX,
  synced: Check,
  downloadAvailable: CloudDownload,
  uploadAvailable: CloudUpload,
  uploadRequired: CloudUpload,
};

/**
 * The satisfies clause makes a new status without a title a type error, while the literal keys
 * stay known to the translation function.
 */
const TITLES = {
  claimed: 'multiHost.statusAction.titleServerActive',
  waitingForHost: 'multiHost.statusAction.titleWaitingForHost',
  missing: 'multiHost.statusAction.titleFilesMissing',
  synced: 'multiHost.statusAction.titleStateSynced',
  downloadAvailable: 'multiHost.statusAction.titleDownloadAvailable',
  uploadAvailable: 'multiHost.statusAction.titleUploadAvailable',
  uploadRequired: 'multiHost.statusAction.titleUploadRequired',
} as const satisfies Record<MultihostStatusState, string>;

/**
 * Covers only the statuses with a fixed sentence. The others need a name or a reason and are
 * handled in the panel.
 */
const SENTENCES = {
  synced: 'multiHost.statusAction.descSynced',
  downloadAvailable: 'multiHost.statusAction.descDownloadAvailable',
  uploadAvailable: 'multiHost.statusAction.descUploadAvailable',
  uploadRequired: 'multiHost.statusAction.descUploadRequired',
} as const;

/** The work of a host, as the members' applications name it in the cloud. */
const ACTIONS = {
  idle: 'multiHost.statusAction.idle',
  hosting: 'multiHost.statusAction.hosting',
  uploading: 'multiHost.statusAction.uploading',
  downloading: 'multiHost.statusAction.downloading',
  'restoring backup': 'multiHost.statusAction.restoringBackup',
  'deleting backup': 'multiHost.statusAction.deletingBackup',
} as const;

/**
 * Looks at own keys only. With the in operator, an inherited name such as 'toString' would count
 * as a known action.
 */
const isKnownAction = (action: string): action is keyof typeof ACTIONS => Object.hasOwn(ACTIONS, action);

/** Who hosts the world, and which of the copies here and in the cloud is newer. */
export function StatusActionPanel({ world }: { readonly world: SharedWorld }) {
  const { t } = useTranslation('dashboard');
  const { failureText } = useHostTexts();
  const { worldState, members } = world;
  const { holder } = worldState;
  const status = statusOf(worldState);
  // Without an owner among the members no name is found, and the sentence without a name is used.
  const owner = members.find(({ is_owner }) => is_owner)?.user_id ?? '';
  const holderName = useSupabaseCacheStore(({ snapshot }) => usernameOf(holder?.id ?? '', snapshot));
  const ownerName = useSupabaseCacheStore(({ snapshot }) => usernameOf(owner, snapshot));

  // An action that is not in the table is shown exactly as it was received.
  const actionText = (action: string) => (isKnownAction(action) ? t(ACTIONS[action]) : action);
  // The first match wins, so the order matters: a host comes first, then the reason for missing
  // files, a waiting upload and a restored backup, and only then the general sentence for the
  // status.
  const sentence = (): string => {
    if (status === 'claimed') {
      const unknownName = holder?.isCurrentUser
        ? 'multiHost.statusAction.someone'
        : 'multiHost.statusAction.anotherUser';
      // The || also replaces an empty name or action, not only a missing one.
      return t('multiHost.statusAction.descClaimed', {
        username: holderName || t(unknownName),
        action: actionText(holder?.action || 'idle'),
      });
    }
    if (worldState.missing) return failureText(worldState.missing);
    if (worldState.uploadWaits) return t('multiHost.statusAction.descUploadWaits');
    if (worldState.isRestored) return t('multiHost.statusAction.descRestored');
    // Leaves exactly the statuses that have an entry in the table of sentences, as claimed has
    // already returned. What remains is explained as waiting for the owner.
    if (status !== 'waitingForHost' && status !== 'missing') return t(SENTENCES[status]);
    return ownerName
      ? t('multiHost.statusAction.descWaitingOwnerNamed', { ownerName })
      : t('multiHost.statusAction.descWaitingOwner');
  };

  const Icon = status === 'claimed' ? undefined : ICONS[status];
  return (
    <Card className="flex min-w-0 flex-col p-4">
      <div className="flex min-h-16 items-start gap-4">
        {holder && !Icon && <MemberFace userId={holder.id} name={holderName} size="large" state="online" />}
        {Icon && (
          <span
            aria-hidden
            className={cx(
              'grid size-12 shrink-0 place-items-center rounded-lg',
              status === 'synced' ? 'bg-online/10 text-online' : 'bg-raised text-muted',
            )}
          >
            <Icon className="size-6" />
          </span>
        )}
        <div role="status" className="min-w-0 flex-1">
          <h3 className="text-base font-semibold">{t(TITLES[status])}</h3>
          <p className="text-muted">{sentence()}</p>
        </div>
      </div>
      <Copies world={world} />
      <Transfers world={world} />
    </Card>
  );
}

/** The newer copy is highlighted, and the arrow points to the other one. */
function Copies({ world: { server, row, worldState } }: { readonly world: SharedWorld }) {
  const { t } = useTranslation('dashboard');
  const { relation, waitsForOwner, holder } = worldState;
  // While the user plays here, the cloud is outdated until the last upload has finished.
  const isPlayed = holder?.isHere === true && ['hosting', 'uploading'].includes(holder.action);
  // A synced world counts as ahead while it is played here. With 'synced' and a holder here who is
  // 'hosting', this is true, so the copies are not shown as equal and the arrow points to the
  // cloud.
  const isAhead = relation === 'local_ahead' || (relation === 'synced' && isPlayed);
  const isSame = relation === 'synced' && !isAhead;
  const isCloudNewer = relation === 'cloud_ahead';
  // Found by exclusion: any relation other than synced or cloud_ahead counts as newer here, unless
  // the world waits for its owner. In that case neither box is highlighted.
  const isHereNewer = !isSame && !isCloudNewer && !waitsForOwner;
  const uploadedAt = parseMeaningfulLastUploadedMs(row?.last_uploaded);
  const syncedAt = parseMeaningfulLastUploadedMs(server.lastUploaded);
  // If this copy is ahead, the later of the last sync and the last activity counts: 1000 and 5000
  // give 5000. If both are missing, the maximum is 0, which becomes null so that no date in 1970
  // is shown.
  const localTime = isAhead ? Math.max(syncedAt ?? 0, server.lastActive ?? 0) || null : syncedAt;
  const Sign = isSame ? Equal : isHereNewer ? ArrowRight : ArrowLeft;
  return (
    <div className="mt-4 flex items-center gap-2">
      <CopyBox
        icon={Monitor}
        title={t('multiHost.statusAction.thisComputer')}
        time={localTime}
        look={isSame ? 'same' : isHereNewer ? 'newer' : 'older'}
      />
      <Sign aria-hidden className={cx('size-4 shrink-0', isSame && 'text-online')} />
      <CopyBox
        icon={Cloud}
        title={t('multiHost.statusAction.lastUploaded')}
        time={uploadedAt}
        never={t('multiHost.statusAction.noUpload')}
        look={isSame ? 'same' : isCloudNewer ? 'newer' : 'older'}
      />
    </div>
  );
}

/**
 * The time classes are also used for the title when a box has no time to show.
 */
const LOOKS = {
  same: { box: 'border-online/25 bg-online/5', icon: 'text-online', time: '' },
  newer: { box: 'border-line-strong bg-raised', icon: '', time: '' },
  older: { box: '', icon: 'text-muted', time: 'text-muted' },
} as const;

interface CopyProps {
  readonly icon: LucideIcon;
  readonly title: string;
  readonly time: number | null;
  /** Shown when there is no time. */
  readonly never?: string;
  readonly look: keyof typeof LOOKS;
}

/**
 * In milliseconds: 180 days are 15,552,000,000.
 */
const HALF_A_YEAR = 180 * 24 * 60 * 60 * 1000;

function CopyBox({ icon: Icon, title, time, never, look }: CopyProps) {
  const { language } = useTranslation();
  const { box, icon, time: timeLook } = LOOKS[look];
  // The distance counts in both directions, so a time far in the future gets its year too. A time
  // 200 days ago is shown with the year, one 10 days ago without it.
  const isOld = time !== null && Math.abs(Date.now() - time) > HALF_A_YEAR;
  // Stays undefined if there is neither a time nor a replacement text. The title then takes the
  // larger style and stands alone in the box.
  const when =
    time === null
      ? never
      : new Date(time).toLocaleString(language, {
          month: 'short',
          day: 'numeric',
          hour: 'numeric',
          minute: '2-digit',
          year: isOld ? 'numeric' : undefined,
        });
  return (
    <div className={cx('flex h-14 min-w-0 flex-1 items-center gap-3 rounded-lg border px-3', box)}>
      <Icon aria-hidden className={cx('size-5 shrink-0', icon)} />
      <div className="min-w-0">
        <p className={cx('truncate', when ? 'text-xs text-muted' : cx('font-medium', timeLook))}>{title}</p>
        {when && (
          <p title={when} className={cx('truncate font-medium', timeLook)}>
            {when}
          </p>
        )}
      </div>
    </div>
  );
}

/** Only the recommended button is highlighted. */
function Transfers({ world }: { readonly world: SharedWorld }) {
  // The question about replacing the local copy takes its texts from 'common', the rest comes from
  // 'dashboard'.
  const { t } = useTranslation(['dashboard', 'common']);
  const { server, cloudServerId, row, worldState, hasUnsentPlay } = world;
  // One value for both directions, so an upload and a download cannot be marked as running
  // together.
  const [working, setWorking] = useState<'upload' | 'download'>();
  const [isAsking, setIsAsking] = useState(false);
  const status = statusOf(worldState);
  // Both obstacles are translation keys. A button hides its reason while its own transfer runs,
  // since it shows the loading state then.
  const noUpload = uploadObstacle(worldState);
  const noDownload = downloadObstacle(worldState);

  // The gate for both transfers. A click on the other button during a transfer is ignored, not
  // queued. The busy callback records which kind is running, and clears it at the end.
  const run = async (kind: 'upload' | 'download', work: () => Promise<unknown>) => {
    if (working) return;
    await whileBusy((isBusy) => setWorking(isBusy ? kind : undefined), work);
  };
  const upload = () =>
    run('upload', () => handleBackupWorld(server, cloudServerId, t('multiHost.toast.nothingToUploadDesc')));
  // Runs after the confirmation, so it downloads without asking first.
  const replace = () => run('download', () => downloadWorld(server, cloudServerId));
  // With asksFirst, the download can answer 'unsentPlay' instead of replacing the local copy. This
  // catches play that was not yet known when the button was clicked.
  const downloadOrAsk = async () => {
    if ((await downloadWorld(server, cloudServerId, { asksFirst: true })) === 'unsentPlay') setIsAsking(true);
  };
  // Known unsent play leads straight to the question, before any transfer is marked as running.
  // Otherwise the copies are compared if they count as synced, and equal ones need only a message.
  const download = () => {
    if (hasUnsentPlay) return setIsAsking(true);
    return run('download', async () => {
      // If the comparison fails, the download runs anyway, because it does no harm.
      const isSame = () => isSameAsCloud(server, row?.folder_hash).catch(() => false);
      // The relation is tested first, so the comparison is made only for a synced world. If it
      // finds a difference, the download still runs.
      if (worldState.relation === 'synced' && (await isSame())) {
        toast.info(t('multiHost.toast.alreadySyncedTitle'), {
          description: t('multiHost.toast.alreadySyncedDesc'),
        });
      } else await downloadOrAsk();
    });
  };

  // At most one of the two buttons is highlighted, as the download depends on another status. For
  // claimed, missing, waiting or synced worlds neither is.
  const isUploadDue = status === 'uploadAvailable' || status === 'uploadRequired';
  return (
    <div className="mt-auto flex justify-end gap-2 pt-4">
      <ButtonWithReason
        variant={isUploadDue ? 'soft' : 'plain'}
        loading={working === 'upload'}
        reason={working !== 'upload' && noUpload ? t(noUpload) : undefined}
        onClick={() => void upload()}
      >
        <CloudUpload aria-hidden />
        {t('multiHost.statusAction.upload')}
      </ButtonWithReason>
      <ButtonWithReason
        variant={status === 'downloadAvailable' ? 'soft' : 'plain'}
        loading={working === 'download'}
        reason={working !== 'download' && noDownload ? t(noDownload) : undefined}
        onClick={() => void download()}
      >
        <CloudDownload aria-hidden />
        {t('multiHost.statusAction.download')}
      </ButtonWithReason>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        title={t('hashConflict.title')}
        description={t('hashConflict.descNamed', { serverName: server.name })}
        confirmLabel={t('hashConflict.overrideBtn')}
        onConfirm={() => void replace()}
      />
    </div>
  );
}
