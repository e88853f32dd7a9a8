/*
 * Assembles the window: screens that depend on the route, and around them the dialogs, messages
 * and helpers that stay mounted on every route. Work starts in stages. Importing the module
 * already requests the system information, the first mount then starts the listeners and stores,
 * and the window is reported ready once the fonts and that information have arrived. The router
 * keeps its path in memory, so a reload of the window forgets the current screen.
 */
import { Tooltip } from 'radix-ui';
import { Suspense, useEffect } from 'react';
import { MemoryRouter, Navigate, Route, Routes } from 'react-router';
import { SeasonalOverlay } from '../components/app/celebrations/SeasonalOverlay';
import { DialogBoundary } from '../components/app/DialogBoundary';
import { EngagementReporter } from '../components/app/engagement/EngagementReporter';
import { FirstLaunchModal } from '../components/app/first-launch/FirstLaunchModal';
import { PolicyUpdateModal } from '../components/app/notices/PolicyUpdateModal';
import { GlobalShortcutsHandler } from '../components/app/shortcuts/GlobalShortcutsHandler';
import { followNetwork } from '../components/app/status/useNetworkStatusStore';
import { ToastLogger } from '../components/app/ToastLogger';
import { UpdateAvailableDialog } from '../components/app/updates/UpdateAvailableDialog';
import { UpdateScreen } from '../components/app/updates/UpdateScreen';
import { useWhatsNewCheck } from '../components/app/whats-new/useWhatsNewCheck';
import { SignInLinks } from '../components/online/account/SignInLinks';
import { SignOutWaitDialog } from '../components/online/shared-world/SignOutWaitDialog';
import { ServersList } from '../components/servers/list/ServersList';
import { JavaSecurityAdvisoryModal } from '../components/servers/shared/JavaSecurityAdvisoryModal';
import { LoadingState } from '../components/ui/LoadingState';
import { ScreenBoundary } from '../components/ui/ScreenBoundary';
import { Toaster } from '../components/ui/Toaster';
import { APP_BRANDING, appVersion } from '../lib/branding';
import { loadLater } from '../lib/load-later';
import { ROUTES } from '../lib/routes';
import { followLanIPv4 } from '../stores/useLanIPv4Store';
import { readSystemInfo } from '../stores/usePerformanceSettingsStore';
import { CloseButton } from './CloseButton';
import { Dialogs } from './Dialogs';
import { COMPONENTS_PATH, ComponentsPage } from './development-screens';
import { initializeGlobalEventListeners } from './global-event-listeners';
import { MainAppShell } from './MainAppShell';
import { NavigationHandler } from './NavigationHandler';
import { StatusLine } from './StatusLine';
import { markRendererReady } from './show-handshake';
import { useSavedLanguage } from './useSavedLanguage';
import { whenFontsLoaded } from './when-painted';

/* The home screen is part of the first bundle; the other screens load when they are opened. */
const DashboardContent = loadLater(
  async () => (await import('../components/servers/dashboard/DashboardContent')).DashboardContent,
);
/**
 * The path must stay a literal string inside `import`, or the bundler cannot give the screen a
 * bundle of its own.
 */
const GeneralServersSection = loadLater(
  async () =>
    (await import('../components/online/public-servers/GeneralServersSection')).GeneralServersSection,
);
/**
 * Like the other screens, this is created outside `App`. Created during rendering, it would be a
 * new component each time, and React would discard the state of the screen.
 */
const ServerStartupPage = loadLater(
  async () => (await import('../components/servers/creation/ServerStartupPage')).ServerStartupPage,
);
const SetupWizard = loadLater(
  async () => (await import('../components/servers/wizard/SetupWizard')).SetupWizard,
);

/** Requested before the first rendering, so that the window does not wait for the answer. */
const systemInfoRead = readSystemInfo();

/**
 * React runs the effects of children before those of their parent. A component that mounts
 * together with `App` therefore cannot expect the global listeners or the followed network state
 * in its own first effect.
 */
export function App() {
  // The function itself is the effect, so React treats what it returns as the clean-up. It must
  // return a function or nothing. The same holds for the two `follow` functions below.
  useEffect(initializeGlobalEventListeners, []);
  useEffect(() => {
    document.title = `${APP_BRANDING.NAME} v${appVersion}`;
    // Both waits overlap: if the fonts take 80 ms and the system information 200 ms, the window is
    // ready after about 200 ms, not 280. `markRendererReady` is called with the array of both
    // results.
    void Promise.all([whenFontsLoaded(), systemInfoRead]).then(markRendererReady);
  }, []);
  useEffect(followLanIPv4, []);
  useEffect(followNetwork, []);
  // These hooks run above `MemoryRouter`, so they cannot use the router. Code that needs it
  // belongs in a component inside, as `NavigationHandler` is.
  useSavedLanguage();
  useWhatsNewCheck();

  // Only the routes are inside `Suspense`, so a screen that is still loading does not hide dialogs
  // or messages. The shell's route has no path of its own, which keeps the shell mounted while the
  // user moves between the screens in it. Without `ComponentsPage`, its path falls through to the
  // last route, which leads home and replaces the history entry, so that going back does not
  // return to the unknown path.
  return (
    <Tooltip.Provider delayDuration={400} skipDelayDuration={200}>
      <MemoryRouter>
        <NavigationHandler />
        <GlobalShortcutsHandler />
        <StatusLine />
        <Toaster />
        <ToastLogger />
        <DialogBoundary>
          <JavaSecurityAdvisoryModal />
        </DialogBoundary>
        {/* The previous screen stays visible while the next one loads. */}
        <Suspense fallback={<LoadingState className="h-full" />}>
          <Routes>
            <Route element={<MainAppShell />}>
              <Route path={ROUTES.home} element={<ServersList />} />
              <Route path={ROUTES.dashboard} element={<DashboardContent />} />
              <Route path={ROUTES.publicServers} element={<GeneralServersSection />} />
              {ComponentsPage && <Route path={COMPONENTS_PATH} element={<ComponentsPage />} />}
            </Route>
            <Route
              path={ROUTES.setup}
              element={
                <ScreenBoundary>
                  <SetupWizard />
                </ScreenBoundary>
              }
            />
            <Route path={ROUTES.serverStartup} element={<ServerStartupPage />} />
            <Route path="*" element={<Navigate to={ROUTES.home} replace />} />
          </Routes>
        </Suspense>
        <CloseButton />
        <DialogBoundary>
          <SeasonalOverlay />
        </DialogBoundary>
        <Dialogs />
        <PolicyUpdateModal />
        <DialogBoundary>
          <FirstLaunchModal />
        </DialogBoundary>
        <DialogBoundary>
          <UpdateAvailableDialog />
        </DialogBoundary>
        <DialogBoundary>
          <UpdateScreen />
        </DialogBoundary>
        <EngagementReporter />
        <DialogBoundary>
          <SignInLinks />
        </DialogBoundary>
        <DialogBoundary>
          <SignOutWaitDialog />
        </DialogBoundary>
      </MemoryRouter>
    </Tooltip.Provider>
  );
}
