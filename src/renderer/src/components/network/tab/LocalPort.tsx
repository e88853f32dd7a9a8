/*
 * Shows a tunnel's local port as text that copies on click, and swaps it for an input while the
 * user edits. One piece of state decides between the two views: the draft text, which is undefined
 * outside of editing. The pencil button fills the draft, typing replaces it, and Enter or leaving
 * the field saves it. The field closes once the change succeeds, and also when the text gives no
 * usable port.
 */
import { Pencil } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import type { TunnelInfo } from '#shared/types/tunnels';
import { useBusy } from '../../../hooks/useBusy';
import { useTranslation } from '../../../locales/useTranslation';
import { IconButton } from '../../ui/IconButton';
import { Input } from '../../ui/Input';
import { addressText } from '../links/tunnel-address';
import { copyText } from './copy-text';
import { readPort } from './tunnel-rows';
import { changeLocalPort } from './tunnel-work';

/**
 * Defined outside the component: React calls a new ref function after each render, which would steal the
 * focus.
 */
const focus = (input: HTMLInputElement | null) => input?.focus();

/** The port on this computer that a tunnel leads to, with a button to edit it. */
export function LocalPort({ tunnel }: { readonly tunnel: TunnelInfo }) {
  const { t } = useTranslation('dashboard');
  // An empty string still counts as editing, so checks must compare with undefined and not test
  // for a truthy value. A tunnel without a port starts with exactly that empty draft.
  const [draft, setDraft] = useState<string>();
  const { isBusy: isSaving, during } = useBusy();
  const { localPort } = tunnel;

  const save = async () => {
    // Enter and blur both end up here, so a blur during a running save must not start a second
    // one.
    if (draft === undefined || isSaving) return;
    const port = readPort(draft);
    if (port === 'invalid') {
      toast.error(t('tunnels.toasts.invalidPort'), { description: t('tunnels.toasts.portRangeError') });
    }
    // Invalid text gets here too, after its message: the field closes and the tunnel keeps its old
    // port.
    if (typeof port !== 'number') return setDraft(undefined);
    // A refused port stays in the field, so that the user can correct it.
    if (await during(() => changeLocalPort(tunnel, port))) setDraft(undefined);
  };

  if (draft !== undefined) {
    return (
      <Input
        mono
        inputMode="numeric"
        aria-label={t('tunnels.table.localPort')}
        className="w-20"
        // The user opened the field to type.
        ref={focus}
        onFocus={(event) => event.currentTarget.select()}
        value={draft}
        readOnly={isSaving}
        onChange={(event) => setDraft(event.target.value)}
        onBlur={() => void save()}
        onKeyDown={(event) => {
          if (event.key === 'Enter') void save();
          if (event.key === 'Escape') setDraft(undefined);
        }}
      />
    );
  }
  return (
    <span className="inline-flex items-center gap-1 font-mono text-xs text-text">
      {localPort ? (
        <button
          type="button"
          aria-label={`${t('tunnels.table.localPort')} ${localPort}`}
          title={t('tunnels.row.copyLocalPort')}
          onClick={() => void copyText(String(localPort), 'localPort')}
          className="rounded-sm underline-offset-2 hover:underline"
        >
          {localPort}
        </button>
      ) : (
        <span title={t('tunnels.row.noPort')}>—</span>
      )}
      <IconButton
        size="small"
        label={t('tunnels.row.editLocalPort')}
        aria-description={addressText(tunnel)}
        className="-mr-2 not-group-hover:not-group-focus-within:opacity-0 focus-visible:opacity-100"
        onClick={() => setDraft(localPort ? String(localPort) : '')}
      >
        <Pencil aria-hidden />
      </IconButton>
    </span>
  );
}
