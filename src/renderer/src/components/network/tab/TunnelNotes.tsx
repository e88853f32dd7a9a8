/*
 * Turns a tunnel's disabled reason, expiry date, pending region and failed region change into
 * notice lines, and offers a check for whether there is anything to tell.
 */
import type { ReactNode } from 'react';
import type { TunnelInfo } from '#shared/types/tunnels';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { Notice } from '../../ui/Notice';
import { PlayitPingButton } from '../latency/PlayitPingButton';

/**
 * Reads the same four fields as the component below, so a new kind of note has to be added in
 * both.
 */
export const hasNotes = (tunnel: TunnelInfo): boolean =>
  Boolean(tunnel.disabledReason || tunnel.expireNotice || tunnel.pendingRegion || tunnel.regionChangeError);

/** The problems and running changes of a tunnel, in full sentences. */
export function TunnelNotes({ tunnel }: { readonly tunnel: TunnelInfo }) {
  // The language is needed for the expiry date, which is written in the format of the app's
  // language and not the system's.
  const { t, language } = useTranslation(['dashboard', 'common']);
  const { failureText } = useHostTexts();
  const { disabledReason, expireNotice, pendingRegion, regionChangeError } = tunnel;
  const line = (tone: 'warning' | 'error', title: string, details?: ReactNode) => (
    <Notice key={title} form="line" tone={tone} title={<span className="font-medium">{title}</span>}>
      {details}
    </Notice>
  );
  // The conditions are independent, so several lines can appear together, in this fixed order.
  return (
    <div className="flex flex-col gap-1 whitespace-normal">
      {disabledReason &&
        line('warning', t('tunnels.row.disabledByPlayit', { reason: disabledReason }), <PlayitPingButton />)}
      {expireNotice?.disableAt &&
        line(
          'warning',
          t('tunnels.row.expiringNotice', {
            date: new Date(expireNotice.disableAt).toLocaleDateString(language),
          }),
        )}
      {pendingRegion && line('warning', t('playitRegion.changePending'))}
      {regionChangeError && line('error', t('playitRegion.changeFailed'), failureText(regionChangeError))}
    </div>
  );
}
