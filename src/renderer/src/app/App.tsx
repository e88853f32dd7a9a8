import { Tooltip } from 'radix-ui';
import { useEffect, useState } from 'react';
import { MemoryRouter, Navigate, Route, Routes } from 'react-router';
import { CloseBehaviorDialog } from '../components/app/CloseBehaviorDialog';
import { GlobalShortcutsHandler } from '../components/app/shortcuts/GlobalShortcutsHandler';
import { ToastLogger } from '../components/app/ToastLogger';
import { ServerStartupPage } from '../components/servers/creation/ServerStartupPage';
import { DashboardContent } from '../components/servers/dashboard/DashboardContent';
import { ServersList } from '../components/servers/list/ServersList';
import { JavaSecurityAdvisoryModal } from '../components/servers/shared/JavaSecurityAdvisoryModal';
import { Toaster } from '../components/ui/Toaster';
import { APP_BRANDING, appVersion } from '../lib/branding';
import { host } from '../lib/host';
import { ROUTES } from '../lib/routes';
import { followLanIPv4 } from '../stores/useLanIPv4Store';
import { usePerformanceSettingsStore } from '../stores/usePerformanceSettingsStore';
import { CloseButton } from './CloseButton';
import { COMPONENTS_PATH, ComponentsPage } from './development-screens';
import { initializeGlobalEventListeners } from './global-event-listeners';
import { MainAppShell } from './MainAppShell';
import { NavigationHandler } from './NavigationHandler';
import { markRendererReady } from './show-handshake';
import { useSavedLanguage } from './useSavedLanguage';
import { whenPainted } from './when-painted';

/** Learns what this computer has to give. Without an answer, it counts as a usual one. */
async function readSystemInfo(): Promise<void> {
  try {
    usePerformanceSettingsStore.getState().setSystemInfo(await host().getSystemInfo());
  } catch (error) {
    console.error('[Window] This computer is not known:', error);
  }
}

export function App() {
  const [showCloseBehaviorDialog, setShowCloseBehaviorDialog] = useState(false);

  useEffect(initializeGlobalEventListeners, []);
  useEffect(() => {
    document.title = `${APP_BRANDING.NAME} v${appVersion}`;
    void Promise.all([whenPainted(), readSystemInfo()]).then(markRendererReady);
  }, []);
  useEffect(followLanIPv4, []);
  useEffect(() => host().ipc.on('SHOW_CLOSE_BEHAVIOR_DIALOG', () => setShowCloseBehaviorDialog(true)), []);
  useSavedLanguage();

  return (
    <Tooltip.Provider delayDuration={400} skipDelayDuration={200}>
      <MemoryRouter>
        <NavigationHandler />
        <GlobalShortcutsHandler />
        <Toaster />
        <ToastLogger />
        <JavaSecurityAdvisoryModal />
        <Routes>
          <Route element={<MainAppShell />}>
            <Route path={ROUTES.home} element={<ServersList />} />
            <Route path={ROUTES.dashboard} element={<DashboardContent />} />
            {ComponentsPage && <Route path={COMPONENTS_PATH} element={<ComponentsPage />} />}
          </Route>
          <Route path={ROUTES.serverStartup} element={<ServerStartupPage />} />
          <Route path="*" element={<Navigate to={ROUTES.home} replace />} />
        </Routes>
        <CloseButton />
        <CloseBehaviorDialog open={showCloseBehaviorDialog} onOpenChange={setShowCloseBehaviorDialog} />
      </MemoryRouter>
    </Tooltip.Provider>
  );
}
