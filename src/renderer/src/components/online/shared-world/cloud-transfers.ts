import { toast } from 'sonner';
import type { CloudTransferProgressEvent } from '#shared/types/contract/online/shared-worlds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { announce } from '../../../lib/announce';
import { failureText, toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { stageText } from '../../../lib/stage-text';
import { withVisualOnlyText } from '../../../lib/visual-only-text';
import { t } from '../../../locales/i18n';
import { failureIn } from '../../../locales/useHostTexts';

type Direction = CloudTransferProgressEvent['direction'];

const FAILURE_MS = 8000;
/** Long enough to write down the folder that a note names. The server's console also shows the note. */
export const NOTE_MS = 30_000;

const TITLES = {
  setup: 'common:cloudTransfer.settingUp',
  compressing: 'common:cloudTransfer.preparingUpload',
  uploading: 'common:cloudTransfer.uploading',
  downloading: 'common:cloudTransfer.downloading',
} as const;

const STARTING = {
  upload: 'common:cloudTransfer.preparingUpload',
  download: 'common:cloudTransfer.preparingDownload',
} as const;

const ENDED = {
  upload: 'common:cloudTransfer.uploaded',
  download: 'common:cloudTransfer.downloaded',
} as const;

const FAILED = {
  upload: 'common:cloudTransfer.uploadFailed',
  download: 'common:cloudTransfer.downloadFailed',
} as const;

/** The failure may arrive as the answer and as an event: a common id shows it only once. */
const failureNotice = (cloudServerId: string, direction: Direction) => ({
  id: `cloud-transfer-failed ${cloudServerId} ${direction}`,
  duration: FAILURE_MS,
});

function percentOf({ percent, done, total }: CloudTransferProgressEvent): number | undefined {
  const value = percent ?? (total > 0 ? (done / total) * 100 : undefined);
  return value === undefined ? undefined : Math.round(Math.min(100, Math.max(0, value)));
}

/** Shows one toast for each shared world and direction while files are transferred. */
export function onCloudTransferProgress(event: CloudTransferProgressEvent): void {
  const { phase, direction, supabaseServerId, serverName, statusMessage, stage, failure, error, notes } =
    event;
  if (notes) {
    // The notes replace a failure that is already shown, because they say more.
    const notice = phase === 'failed' ? failureNotice(supabaseServerId, direction) : {};
    for (const note of notes) {
      toast.warning(serverName, {
        ...notice,
        description: failureText({ failure: note }),
        duration: NOTE_MS,
      });
    }
    return;
  }
  const id = `cloud-transfer ${supabaseServerId} ${direction}`;
  if (phase === 'complete' || phase === 'cancelled' || phase === 'failed') {
    toast.dismiss(id);
    if (phase === 'complete') {
      toast.dismiss(failureNotice(supabaseServerId, direction).id);
      announce(`${serverName}: ${t(ENDED[direction])}`);
    }
    // A download that stops to ask about unsent changes has not failed.
    if (phase !== 'failed' || failure?.code === 'unsentPlay') return;
    const reason = failure ? failureText({ failure }) : error;
    toast.error(t(FAILED[direction]), {
      ...failureNotice(supabaseServerId, direction),
      description: [serverName, reason].filter(Boolean).join(' · '),
    });
    return;
  }
  const percent = percentOf(event);
  const currentStep = stage ? stageText(stage) : statusMessage;
  const progress = percent === undefined ? currentStep || t('common:cloudTransfer.preparing') : `${percent}%`;
  toast.loading(t(phase === 'starting' ? STARTING[direction] : TITLES[phase]), {
    id,
    duration: Number.POSITIVE_INFINITY,
    description: withVisualOnlyText(serverName, ` · ${progress}`),
  });
}

type Copy = Pick<ServerRecord, 'id' | 'serverPath'>;

/**
 * Uploads the changes. `onCloudTransferProgress` shows the progress. Resolves with true when everything is in the
 * cloud.
 */
export async function handleBackupWorld(
  { id, serverPath }: Copy,
  cloudServerId: string,
  nothingToSend: string,
): Promise<boolean> {
  try {
    const server = { serverId: id, serverPath, cloudServerId };
    const answer = await host().ipc.invoke(IPC_CHANNELS.BACKUP_WORLD_RUN, server);
    if (!answer.success) throw answer;
    if (answer.noChanges)
      toast.info(t('dashboard:multiHost.toast.nothingToUploadTitle'), { description: nothingToSend });
    return true;
  } catch (problem) {
    if (failureIn(problem).code === 'uploadCancelled') return false;
    toastFailure(
      t('dashboard:multiHost.toast.uploadFailed'),
      problem,
      failureNotice(cloudServerId, 'upload'),
    );
    return false;
  }
}

/**
 * Replaces the local copy by the one in the cloud. With `asksFirst`, resolves with "unsentPlay" if the user must agree
 * to that first.
 */
export async function downloadWorld(
  { id, serverPath }: Copy,
  cloudServerId: string,
  { asksFirst = false } = {},
): Promise<'unsentPlay' | undefined> {
  try {
    const server = { serverId: id, serverPath, cloudServerId, asksFirst };
    const answer = await host().ipc.invoke(IPC_CHANNELS.DOWNLOAD_BACKUP, server);
    if (!answer.success) throw answer;
  } catch (problem) {
    if (failureIn(problem).code === 'unsentPlay') return 'unsentPlay';
    toastFailure(t(FAILED.download), problem, failureNotice(cloudServerId, 'download'));
  }
  return undefined;
}

/** Whether the local files equal the last upload. Throws when that cannot be checked. */
export async function isSameAsCloud(
  { id, serverPath = '', serverType }: ServerRecord,
  cloudHash: string | null | undefined,
): Promise<boolean> {
  if (!cloudHash) return false;
  const folder = { serverId: id, serverPath, serverType };
  const answer = await host().ipc.invoke(IPC_CHANNELS.COMPUTE_FOLDER_HASH, folder);
  if (!answer.success) throw answer;
  // `hashSyncDriftPending` means that files of the last upload are missing here.
  return !answer.hashSyncDriftPending && answer.hash === cloudHash;
}
