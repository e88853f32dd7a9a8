import { toast } from 'sonner';
import { create } from 'zustand';
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import { type MainFlag, withMain, withoutLink } from '#shared/rules/tunnel-links';
import type { PlayitCreationRegion } from '#shared/rules/tunnel-regions';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelInfo, TunnelType } from '#shared/types/tunnels';
import { showSettingsSaved } from '../../../hooks/show-settings-saved';
import { announce } from '../../../lib/announce';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { changeLinks } from '../links/change-links';
import { addressText } from '../links/tunnel-address';
import {
  cancelTunnelCreation,
  createTunnel,
  deleteTunnel,
  fetchAgentData,
  linkTunnel,
  toggleTunnel,
  updateTunnelPort,
} from '../tunnel-requests';

const VOICE = 'mc-simple-voice-chat';

/** A tunnel in creation, with a temporary id until the service assigns one. */
export interface PendingTunnel {
  readonly tunnelId: string;
  readonly tunnelType: TunnelType;
  readonly serverId: string;
}

/** Creations continue when the user leaves the tab. Removing one from this list cancels it. */
export const useTunnelCreations = create<readonly PendingTunnel[]>()(() => []);

const isWanted = (id: string) => useTunnelCreations.getState().some(({ tunnelId }) => tunnelId === id);

const forget = (id: string) =>
  useTunnelCreations.setState((creations) => creations.filter(({ tunnelId }) => tunnelId !== id), true);

interface TunnelOptions {
  /** The default region if omitted. */
  readonly region?: PlayitCreationRegion;
  /** Makes it the server's main tunnel for its kind of player. */
  readonly isMain?: boolean;
}

/** Creates a tunnel for a server. Resolves with true when the server has it. */
export async function addTunnel(
  { id: serverId }: ServerRecord,
  tunnelType: TunnelType,
  options: TunnelOptions = {},
): Promise<boolean> {
  const id = `pending-${crypto.randomUUID()}`;
  useTunnelCreations.setState((creations) => [...creations, { tunnelId: id, tunnelType, serverId }], true);
  try {
    // The user decides what runs behind a plain tunnel, so any free port will do.
    const localPort = tunnelType.startsWith('raw-') ? await freePortFor(tunnelType) : undefined;
    if (!isWanted(id)) return false;
    const answer = await createTunnel({ ...options, serverId, tunnelType, localPort, creationId: id });
    if (!answer.success) throw answer;
    if (isWanted(id)) {
      const { assignedDomain: domain, staticIp4: ipv4, portStart } = answer.data;
      const address = addressText({ tunnelType, domain, ipv4, portStart });
      if (address) announce(`${t('dashboard:tunnels.table.publicAddress')}: ${address}`);
      return true;
    }
    const removal = await deleteTunnel(answer.data.tunnelId);
    if (!removal.success) toastFailure(t('dashboard:tunnels.toasts.failedToCancelCreation'), removal);
  } catch (problem) {
    if (isWanted(id)) toastFailure(t('dashboard:tunnels.toasts.failedToCreate'), problem);
  } finally {
    forget(id);
  }
  return false;
}

const freePortFor = (tunnelType: TunnelType): Promise<number> =>
  host().ipc.invoke(IPC_CHANNELS.GET_AVAILABLE_PORT, {
    preferredPort: TUNNEL_KINDS[tunnelType].usualPort,
    tunnelType,
  });

/** Cancels the creation of a tunnel, or deletes one that never got an address. */
export async function cancelCreation(serverId: string, tunnelId: string): Promise<void> {
  const isUnderWay = isWanted(tunnelId);
  forget(tunnelId);
  try {
    if (isUnderWay) await cancelTunnelCreation(tunnelId);
    await changeLinks(serverId, (links) => withoutLink(links, tunnelId));
    if (useTunnelsStore.getState().tunnels.some((tunnel) => tunnel.tunnelId === tunnelId)) {
      const answer = await deleteTunnel(tunnelId);
      if (!answer.success) throw answer;
    }
    toast.info(t('dashboard:tunnels.toasts.creationCanceled'), {
      description: t('dashboard:tunnels.toasts.creationCanceledDesc'),
    });
  } catch (problem) {
    toastFailure(t('dashboard:tunnels.toasts.failedToCancelCreation'), problem);
  }
}

/** Gives a tunnel to a server and takes it from all others. Resolves with true on success. */
export async function moveTunnel(
  { id: serverId, name }: ServerRecord,
  { tunnelId }: TunnelInfo,
  { isMain }: Pick<TunnelOptions, 'isMain'> = {},
): Promise<boolean> {
  const answer = await linkTunnel({ serverId, tunnelId, isMain });
  if (answer.success) {
    toast.success(t('dashboard:tunnels.toasts.tunnelLinked'), {
      description: t('dashboard:tunnels.toasts.tunnelLinkedDesc', { name }),
    });
  } else toastFailure(t('dashboard:tunnels.toasts.failedToLink'), answer);
  return answer.success;
}

export async function unlinkTunnel(serverId: string, tunnelId: string): Promise<void> {
  try {
    await changeLinks(serverId, (links) => withoutLink(links, tunnelId));
  } catch (problem) {
    toastFailure(t('dashboard:tunnels.toasts.failedToUnlink'), problem);
  }
}

export async function setMainTunnel(
  serverId: string,
  tunnelId: string,
  flag: MainFlag,
  isMain: boolean,
): Promise<void> {
  try {
    await changeLinks(serverId, (links) => withMain(links, tunnelId, flag, isMain));
  } catch (problem) {
    toastFailure(t('dashboard:tunnels.toasts.failedToUpdateMain'), problem);
  }
}

export async function switchTunnel(tunnelId: string, enable: boolean): Promise<void> {
  const answer = await toggleTunnel(tunnelId, enable);
  if (!answer.success) toastFailure(t('dashboard:tunnels.toasts.failedToUpdate'), answer);
}

/** Resolves with true on success. */
export async function changeLocalPort(
  { tunnelId, tunnelType }: TunnelInfo,
  newPort: number,
): Promise<boolean> {
  const answer = await updateTunnelPort({ tunnelId, newPort, tunnelType: tunnelType ?? 'minecraft-java' });
  if (!answer.success) toastFailure(t('dashboard:tunnels.toasts.updateFailed'), answer);
  const { serverToRestart } = answer;
  if (serverToRestart) showSettingsSaved(serverToRestart, t('dashboard:tunnels.toasts.portChanged'));
  return answer.success;
}

/** Resolves with true on success. */
export async function removeTunnel({ tunnelId }: TunnelInfo): Promise<boolean> {
  const answer = await deleteTunnel(tunnelId);
  if (answer.success) {
    toast.warning(t('dashboard:tunnels.toasts.tunnelDeleted'), {
      description: t('dashboard:tunnels.toasts.tunnelDeletedDesc'),
    });
  } else toastFailure(t('dashboard:tunnels.toasts.failedToDelete'), answer);
  return answer.success;
}

/** Replaces a plain UDP tunnel that carries voice chat by a voice-chat tunnel. */
export async function convertToVoice(
  { id: serverId }: ServerRecord,
  { tunnelId, localPort }: TunnelInfo,
): Promise<boolean> {
  try {
    const answer = await createTunnel({ serverId, isMain: true, tunnelType: VOICE, localPort });
    if (!answer.success) throw answer;
    await changeLinks(serverId, (links) => withoutLink(links, tunnelId));
  } catch (problem) {
    toastFailure(t('dashboard:tunnels.toasts.conversionFailed'), problem);
    return false;
  }
  // If the deletion fails, the old tunnel appears in the list of unused ones.
  await deleteTunnel(tunnelId);
  toast.success(t('dashboard:tunnels.toasts.convertedToVoice'), {
    description: t('dashboard:tunnels.toasts.convertedToVoiceDesc'),
  });
  return true;
}

/** Turns off tunnels that no longer work. The host repeats what fails here before the server's next start. */
export async function disableLegacyTunnels(serverId: string, tunnels: readonly TunnelInfo[]): Promise<void> {
  for (const { tunnelId, status } of tunnels) {
    if (status === 'enabled') await toggleTunnel(tunnelId, false);
  }
  await changeLinks(serverId, (links) =>
    tunnels.reduce((rest, { tunnelId }) => withMain(rest, tunnelId, 'mainBedrock', false), links),
  ).catch(() => {});
}

export async function refreshTunnels(): Promise<void> {
  try {
    await fetchAgentData();
  } catch (problem) {
    toastFailure(t('dashboard:tunnels.toasts.refreshFailed'), problem);
  }
}
