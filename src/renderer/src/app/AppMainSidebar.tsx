/*
 * Renders a narrow column of icon buttons that change the screen or open a dialog, with the logo
 * on top. Buttons that leave the current screen hand their navigation to
 * `navigateWithDashboardLeaveGuard`, while settings and help only send a request through
 * `openDialog` and keep the route. The current path decides which button is highlighted. The logo
 * counts quick clicks in a ref, and that count leads either to a delayed splash or to a switch of
 * the seasonal themes.
 */
import { CircleHelp, House, Plus, Search, Settings } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { toast } from 'sonner';
import { MinecraftAccountButton } from '../components/game/MinecraftAccountButton';
import { AccountButton } from '../components/online/account/AccountButton';
import { ItemShopButton } from '../components/online/account/ItemShopButton';
import { useOpenWizard } from '../components/servers/wizard/useOpenWizard';
import { IconButton } from '../components/ui/IconButton';
import { seasonalLogo } from '../components/ui/theme/seasonal-pictures';
import { toggleSeasonalUnlocked } from '../components/ui/theme/seasonal-unlock';
import { useTheme } from '../components/ui/theme/ThemeProvider';
import { APP_BRANDING } from '../lib/branding';
import { openDialog } from '../lib/dialog-events';
import { triggerEasterEgg } from '../lib/easter-egg-events';
import { ROUTES } from '../lib/routes';
import { useTranslation } from '../locales/useTranslation';
import { navigateWithDashboardLeaveGuard } from '../stores/useUIStateStore';

/** The navigation rail at the left edge. */
export function AppMainSidebar() {
  const { t } = useTranslation('common');
  const navigate = useNavigate();
  const openWizard = useOpenWizard();
  // The home button counts as current on the home route and on the dashboard route, so an open
  // dashboard still highlights it.
  const { pathname } = useLocation();

  return (
    <aside className="flex w-14 shrink-0 flex-col items-center gap-4 overflow-y-auto border-r bg-surface py-3 [scrollbar-width:none] *:shrink-0">
      <Logo />
      <nav aria-label={t('common.sidebar.navigation')} className="flex flex-col gap-1">
        <RailButton
          label={t('common.sidebar.home')}
          isCurrent={pathname === ROUTES.home || pathname === ROUTES.dashboard}
          onClick={() => void navigateWithDashboardLeaveGuard(() => navigate(ROUTES.home))}
        >
          <House />
        </RailButton>
        <ItemShopButton />
        <RailButton
          label={t('common.sidebar.publicServerList')}
          isCurrent={pathname === ROUTES.publicServers}
          onClick={() => void navigateWithDashboardLeaveGuard(() => navigate(ROUTES.publicServers))}
        >
          <Search />
        </RailButton>
        <RailButton
          label={t('common.sidebar.createServer')}
          onClick={() => void navigateWithDashboardLeaveGuard(openWizard)}
        >
          <Plus />
        </RailButton>
        <RailButton label={t('common.sidebar.settings')} onClick={() => openDialog('settings')}>
          <Settings />
        </RailButton>
      </nav>
      <div className="mt-auto flex flex-col gap-1">
        <RailButton label={t('common.sidebar.help')} onClick={() => openDialog('help')}>
          <CircleHelp />
        </RailButton>
        <MinecraftAccountButton />
        <AccountButton />
      </div>
    </aside>
  );
}

interface RailButtonProps {
  readonly label: string;
  /** Whether the button leads to the current screen. */
  readonly isCurrent?: boolean;
  readonly onClick: () => void;
  readonly children: ReactNode;
}

/**
 * The look and `aria-current` both come from `isCurrent`, so screen readers learn the same as
 * sighted users. Buttons that open a dialog or the wizard leave it out and are never marked as
 * current.
 */
function RailButton({ label, isCurrent = false, onClick, children }: RailButtonProps) {
  return (
    <IconButton
      label={label}
      tooltipSide="right"
      variant={isCurrent ? 'main' : 'quiet'}
      aria-current={isCurrent ? 'page' : undefined}
      onClick={onClick}
    >
      {children}
    </IconButton>
  );
}

/**
 * Limits the gap between two neighbouring clicks, not the length of the whole series. A gap of
 * exactly 650 ms already starts a new series.
 */
const MAX_CLICK_INTERVAL_MS = 650;
/**
 * Compared for equality, so clicks four to six do not schedule another splash.
 */
const CLICKS_TO_SPLASH = 3;
/** Further clicks within this time are meant for the seasonal themes instead. */
const SPLASH_DELAY_MS = 500;
const CLICKS_TO_UNLOCK = 7;

/** Three quick clicks on the logo show an ink splat. Seven unlock or lock the seasonal themes. */
function Logo() {
  const { t } = useTranslation('common');
  const { theme } = useTheme();
  // A ref is enough, since nothing on screen depends on the count. With `last` at 0, the first
  // click is far from any earlier one and counts as 1.
  const clicks = useRef({ count: 0, last: 0 });
  const splash = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Without this, a splash that is still waiting would fire after the logo has been unmounted.
  useEffect(() => () => clearTimeout(splash.current), []);

  const onClick = () => {
    // Each click cancels a waiting splash, so a fourth click within the delay continues towards
    // seven without showing one.
    clearTimeout(splash.current);
    const now = Date.now();
    const { count, last } = clicks.current;
    // Clicks at 0, 300 and 1000 ms count as 1, 2 and 1, because the last gap of 700 ms is too
    // long.
    clicks.current = { count: now - last < MAX_CLICK_INTERVAL_MS ? count + 1 : 1, last: now };
    if (clicks.current.count === CLICKS_TO_SPLASH) {
      splash.current = setTimeout(() => {
        // The delay is shorter than the permitted gap. Without this reset, a click 600 ms after
        // the third would count as the fourth, although the splash has already been shown.
        clicks.current = { count: 0, last: 0 };
        triggerEasterEgg({ type: 'ink-splat' });
      }, SPLASH_DELAY_MS);
    }
    if (clicks.current.count < CLICKS_TO_UNLOCK) return;
    // The next quick click counts as 1 again, so switching back takes another seven clicks.
    clicks.current = { count: 0, last: now };
    if (toggleSeasonalUnlocked()) {
      toast.success(t('common.sidebar.seasonalUnlocked'), {
        description: t('common.sidebar.seasonalUnlockedDesc'),
      });
    } else {
      toast.success(t('common.sidebar.seasonalLocked'), {
        description: t('common.sidebar.seasonalLockedDesc'),
      });
    }
  };

  return (
    // biome-ignore lint/a11y: a hidden extra, not a control.
    <img
      src={seasonalLogo(theme)}
      alt={APP_BRANDING.NAME}
      draggable={false}
      onClick={onClick}
      className="size-8 rounded-lg [image-rendering:pixelated]"
    />
  );
}
