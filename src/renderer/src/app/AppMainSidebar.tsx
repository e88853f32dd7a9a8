import { House } from 'lucide-react';
import { useLocation, useNavigate } from 'react-router';
import icon from '../../../../resources/icon.png';
import { IconButton } from '../components/ui/IconButton';
import { APP_BRANDING } from '../lib/branding';
import { useTranslation } from '../locales/useTranslation';

/** The rail at the left edge: where one can go, and where one is. */
export function AppMainSidebar() {
  const { t } = useTranslation('common');
  const navigate = useNavigate();
  const atHome = useLocation().pathname === '/';
  return (
    <aside className="flex w-14 shrink-0 flex-col items-center gap-4 border-r bg-surface py-3">
      <img
        src={icon}
        alt={APP_BRANDING.NAME}
        draggable={false}
        className="size-8 rounded-lg [image-rendering:pixelated]"
      />
      <nav aria-label={t('common.sidebar.navigation')} className="flex flex-col gap-1">
        <IconButton
          label={t('common.sidebar.home')}
          tooltipSide="right"
          variant={atHome ? 'main' : 'quiet'}
          aria-current={atHome ? 'page' : undefined}
          onClick={() => navigate('/')}
        >
          <House />
        </IconButton>
      </nav>
    </aside>
  );
}
