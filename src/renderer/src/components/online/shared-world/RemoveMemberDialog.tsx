/*
 * Fills the general confirmation dialog with the texts for removing a member, choosing stronger
 * ones if that member holds the world. The removal itself is left to the caller's confirm handler.
 */
import type { ReactNode } from 'react';
import { useHolderId } from '../../../hooks/world-hosts';
import { useTranslation } from '../../../locales/useTranslation';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { ConfirmDialog } from './ConfirmDialog';
import { usernameOf } from './useSharedWorld';

interface Props {
  readonly cloudServerId: string;
  readonly userId: string;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly onConfirm: () => void;
  /** Shows the member. */
  readonly children: ReactNode;
}

/** Asks the owner before a member is removed, and warns of the loss if the member hosts the world now. */
export function RemoveMemberDialog({ cloudServerId, userId, children, ...dialog }: Props) {
  const { t } = useTranslation('dashboard');
  // Evaluated on each render, so the warning can also appear while the question is already open,
  // when the member starts to host.
  const isHost = useHolderId(cloudServerId) === userId;
  // Falls back to the id for an empty name as well, which ?? would let through.
  const username = useSupabaseCacheStore(({ snapshot }) => usernameOf(userId, snapshot)) || userId;
  return (
    <ConfirmDialog
      {...dialog}
      title={t('multiHost.removeUserModalTitle')}
      description={
        isHost ? t('multiHost.removeHostModalDesc', { username }) : t('multiHost.removeUserModalDesc')
      }
      confirmLabel={t(isHost ? 'multiHost.removeHostAnyway' : 'multiHost.confirm')}
    >
      {children}
    </ConfirmDialog>
  );
}
