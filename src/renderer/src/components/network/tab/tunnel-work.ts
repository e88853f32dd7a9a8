import { toast } from 'sonner';
import { create } from 'zustand';
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import { type MainFlag, withMain, withoutLink } from '#shared/rules/tunnel-links';
import type { PlayitCreationRegion } from '#shared/rules/tunnel-regions';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelInfo, TunnelType } from '#shared/types/tunnels';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { changeLinks } from '../links/change-links';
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

/** A tunnel on its way, under an id of its own until the service has given it one. */
export interface TunnelCreation {
  readonly tunnelId: string;
  readonly tunnelType: TunnelType;
  readonly serverId: string;
}

/** They go on when the tab is left. One that is taken from here is not wanted any more. */
export const useTunnelCreations = create<readonly TunnelCreation[]>()(() => []);

const isWanted = (id: string) => useTunnelCreations.getState().some(({ tunnelId }) => tunnelId === id);

const forget = (id: string) =>
  useTunnelCreations.setState((creations) => creations.filter(({ tunnelId }) => tunnelId !== id), true);

interface Wishes {
  /** Without it, the usual one. */
  readonly region?: PlayitCreationRegion;
  /** Players come through it in place of the one that the server had for them. */
  readonly isMain?: boolean;
}

/** Makes a tunnel for a server. Returns whether the server has got it. */
export async function addTunnel(
  { id: serverId }: ServerRecord,
  tunnelType: TunnelType,
  wishes: Wishes = {},
): Promise<boolean> {
  const id = `pending-${crypto.randomUUID()}`;
  useTunnelCreations.setState((creations) => [...creations, { tunnelId: id, tunnelType, serverId }], true);
  try {
    // What such a tunnel is for is the user's own affair.
    const localPort = tunnelType.startsWith('raw-') ? await freePortFor(tunnelType) : undefined;
    if (!isWanted(id)) return false;
    const answer = await createTunnel({ ...wishes, serverId, tunnelType, localPort, creationId: id });
    if (!answer.success) throw answer;
    if (isWanted(id)) return true;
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

/** Ends the creation of a tunnel, or removes one that has never got an address. */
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

/** Gives a tunnel to a server, and takes it from every other one. Returns whether the server has it. */
export async function moveTunnel(
  { id: serverId, name }: ServerRecord,
  { tunnelId }: TunnelInfo,
  { isMain }: Pick<Wishes, 'isMain'> = {},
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

/** Returns whether the tunnel leads there now. */
export async function changeLocalPort(
  { tunnelId, tunnelType }: TunnelInfo,
  newPort: number,
): Promise<boolean> {
  const answer = await updateTunnelPort({ tunnelId, newPort, tunnelType: tunnelType ?? 'minecraft-java' });
  if (!answer.success) toastFailure(t('dashboard:tunnels.toasts.updateFailed'), answer);
  return answer.success;
}

/** Returns whether it is gone. */
export async function removeTunnel({ tunnelId }: TunnelInfo): Promise<boolean> {
  const answer = await deleteTunnel(tunnelId);
  if (answer.success) {
    toast.warning(t('dashboard:tunnels.toasts.tunnelDeleted'), {
      description: t('dashboard:tunnels.toasts.tunnelDeletedDesc'),
    });
  } else toastFailure(t('dashboard:tunnels.toasts.failedToDelete'), answer);
  return answer.success;
}

/** Replaces a plain UDP tunnel that carries voice chat by one of the kind that is made for it. */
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
  // One that cannot be deleted is offered in the list, as a tunnel of no server.
  await deleteTunnel(tunnelId);
  toast.success(t('dashboard:tunnels.toasts.convertedToVoice'), {
    description: t('dashboard:tunnels.toasts.convertedToVoiceDesc'),
  });
  return true;
}

/** Players can no longer come through these. Whatever fails is done before the server's next start. */
export async function retireLegacyTunnels(serverId: string, tunnels: readonly TunnelInfo[]): Promise<void> {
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
