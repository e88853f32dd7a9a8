/*
 * Listens for the end of an update download and either covers the window or shows a toast,
 * depending on when the version gets installed. It renders nothing until an event says 'now', so
 * it has to be mounted beforehand to receive that event. A later error event takes the cover away
 * again.
 */
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { seasonalLogo } from '../../ui/theme/seasonal-pictures';
import { useTheme } from '../../ui/theme/ThemeProvider';
import { toastUpdateFailure } from './update-failure';

/** Covers the window while the application closes to restart with a new version. */
export function UpdateScreen() {
  const { t } = useTranslation('common');
  const { theme } = useTheme();
  const [isInstalling, setIsInstalling] = useState(false);
  // The listeners use t for their texts, so they are registered again when t changes. The cover
  // survives this, because isInstalling is state of the component.
  useEffect(() => {
    const { ipc } = host();
    const ends = [
      ipc.on('UPDATE_DOWNLOADED', ({ version, installs }) => {
        // Any value other than 'now' also removes a cover that is already showing.
        setIsInstalling(installs === 'now');
        if (installs === 'later') {
          toast.info(t('update.ready', { version }), { description: t('update.readyDesc') });
        }
        // Both cases share one toast id, so a newer message replaces the older one instead of
        // stacking above it.
        if (installs === 'done' || installs === 'removed') {
          const isInstalled = installs === 'done';
          toast.info(t(isInstalled ? 'update.installed' : 'update.removed', { version }), {
            id: 'installed version',
            description: t(isInstalled ? 'update.installedDesc' : 'update.removedDesc'),
            duration: Number.POSITIVE_INFINITY, // the user is still at the terminal that ran the package manager
          });
        }
      }),
      ipc.on('UPDATE_ERROR', (failure) => {
        // Without this, a failed installation would leave the cover over the whole window and hide
        // the toast's context.
        setIsInstalling(false);
        toastUpdateFailure({ failure });
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [t]);
  if (!isInstalling) return null;
  return (
    <div
      role="alert"
      className="fixed inset-0 z-50 grid place-content-center gap-2 bg-background text-center"
    >
      <img
        src={seasonalLogo(theme)}
        alt={t('updateScreen.logoAlt')}
        className="mx-auto mb-4 size-24 animate-wait rounded-2xl [image-rendering:pixelated]"
      />
      <h1 className="text-xl font-semibold">{t('updateScreen.heading')}</h1>
      <p className="text-muted">{t('updateScreen.body')}</p>
    </div>
  );
}
