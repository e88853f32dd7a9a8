/*
 * Shows a round back arrow on the setup and server startup routes and nothing on other routes. A
 * click only navigates to the home route.
 */
import { ArrowLeft } from 'lucide-react';
import { useLocation, useNavigate } from 'react-router';
import { IconButton } from '../components/ui/IconButton';
import { ROUTES } from '../lib/routes';
import { useTranslation } from '../locales/useTranslation';

/** Leaves a full-window screen. A creation in progress continues. */
export function CloseButton() {
  const { t } = useTranslation('common');
  const navigate = useNavigate();
  const { pathname } = useLocation();
  // This has to stay below the hooks, which React needs in the same order on each render. The
  // paths are compared exactly, so a nested path gets no button.
  if (pathname !== ROUTES.setup && pathname !== ROUTES.serverStartup) return null;
  return (
    <div className="fixed top-4 left-4 z-30">
      <IconButton
        label={t('common.aria.closeAndReturn')}
        tooltipSide="right"
        variant="plain"
        className="rounded-full!"
        onClick={() => navigate(ROUTES.home)}
      >
        <ArrowLeft />
      </IconButton>
    </div>
  );
}
