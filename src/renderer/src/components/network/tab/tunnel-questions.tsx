/*
 * Holds the dialogs that ask before a tunnel is moved, deleted or converted. None of them sends a
 * request: the work arrives as `onConfirm`, and the parent owns the open state. The move dialog
 * closes first and then starts the work. The other two share a hook that waits for the result,
 * shows the button as loading meanwhile and closes on success.
 */
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { TunnelInfo } from '#shared/types/tunnels';
import { useDialogWork } from '../../../hooks/useDialogWork';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { addressText } from '../links/tunnel-address';

interface Question {
  readonly open: boolean;
  readonly onClose: () => void;
}

interface ChangeProps extends Question {
  /** The server that uses the tunnel. */
  readonly serverName: string;
  /**
   * Shown as the body of the dialog. An empty or missing text leaves the body empty.
   */
  readonly additionalMessage?: string;
  readonly onConfirm: () => void;
}

/** Asks before a tunnel is taken from a running server. */
export function TunnelChangeConfirm(props: ChangeProps) {
  const { open, onClose, serverName, additionalMessage, onConfirm } = props;
  const { t } = useTranslation('dashboard');
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t('tunnels.changeConfirm.titleChange')}
      description={
        <>
          <strong className="font-semibold text-text">{serverName}</strong>{' '}
          {t('tunnels.changeConfirm.isUsingTunnel')}
        </>
      }
      footer={
        <>
          <Button variant="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button
            variant="main"
            onClick={() => {
              // Closing comes first because `onConfirm` returns no result to wait for. Its work
              // has to report a failure by itself, since this dialog is gone by then.
              onClose();
              onConfirm();
            }}
          >
            {t('tunnels.changeConfirm.btnChange')}
          </Button>
        </>
      }
    >
      {additionalMessage && <p className="text-starting">{additionalMessage}</p>}
    </Dialog>
  );
}

interface TunnelProps extends Question {
  readonly tunnel: TunnelInfo;
  /** Resolves with true on success. Otherwise the dialog stays open. */
  readonly onConfirm: () => Promise<boolean>;
}

/**
 * Ties a dialog to its asynchronous work, identified by the tunnel's id. Both dialogs pass their
 * props on unchanged, so they follow the same rules for loading and closing.
 */
function useConfirmation({ tunnel, onConfirm, open, onClose }: TunnelProps) {
  const { isBusy, during, close } = useDialogWork({ item: tunnel.tunnelId, open, onClose });
  const confirm = async () => {
    const isDone = await during(onConfirm);
    // A false result skips this, which lets the user try again or cancel.
    if (isDone) close();
  };
  // The wrapper drops the promise, so `confirm` can serve directly as a click handler.
  return { isBusy, confirm: () => void confirm() };
}

/**
 * Names both the address and the id, so the user can check which tunnel will go. Cancel stays
 * enabled during the deletion, and it only calls `onClose`.
 */
export function DeleteTunnelDialog(props: TunnelProps) {
  const { open, onClose, tunnel } = props;
  const { t } = useTranslation('dashboard');
  const { isBusy, confirm } = useConfirmation(props);
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t('tunnels.delete.title')}
      description={t('tunnels.delete.description')}
      footer={
        <>
          <Button variant="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button variant="danger" loading={isBusy} onClick={confirm}>
            {t('tunnels.delete.confirm')}
          </Button>
        </>
      }
    >
      <dl className="selectable rounded-lg border bg-surface p-3 text-xs">
        <dt className="text-muted">{t('tunnels.delete.address')}</dt>
        <dd className="font-mono wrap-anywhere">{addressText(tunnel)}</dd>
        <dt className="mt-2 text-muted">{t('tunnels.delete.tunnelId')}</dt>
        <dd className="font-mono wrap-anywhere">{tunnel.tunnelId}</dd>
      </dl>
    </Dialog>
  );
}

/** Offers to replace a plain tunnel that carries voice chat by one of the matching type. */
export function ConvertTunnelDialog(props: TunnelProps) {
  const { open, onClose, tunnel } = props;
  const { t } = useTranslation('dashboard');
  const { isBusy, confirm } = useConfirmation(props);
  // `||` also replaces 0, not just a missing port: 0 gives the usual voice chat port, while 30000
  // stays 30000. The value is used in the description only.
  const port = tunnel.localPort || TUNNEL_KINDS['mc-simple-voice-chat'].usualPort;
  // While the conversion runs, requests to close are ignored and Cancel is disabled, so the user
  // sees how it ends.
  return (
    <Dialog
      open={open}
      onOpenChange={() => isBusy || onClose()}
      title={t('tunnels.convertTitle')}
      description={t('tunnels.convertDesc', { port })}
      footer={
        <>
          <Button variant="quiet" disabled={isBusy} onClick={onClose}>
            {t('tunnels.convertCancel')}
          </Button>
          <Button variant="main" loading={isBusy} onClick={confirm}>
            {t(isBusy ? 'tunnels.converting' : 'tunnels.convertConfirm')}
          </Button>
        </>
      }
    >
      <p>{t('tunnels.convertNote')}</p>
    </Dialog>
  );
}
