import { Tooltip } from 'radix-ui';
import { useEffect, useState } from 'react';
import { MemoryRouter, Navigate, Route, Routes } from 'react-router';
import { CloseBehaviorDialog } from '../components/CloseBehaviorDialog';
import { DashboardContent } from '../components/dashboard/DashboardContent';
import { followLanIPv4 } from '../components/global-stores/useLanIPv4Store';
import { usePerformanceSettingsStore } from '../components/global-stores/usePerformanceSettingsStore';
import { JavaSecurityAdvisoryModal } from '../components/serverList/JavaSecurityAdvisoryModal';
import { ServersList } from '../components/serverList/ServersList';
import { GlobalShortcutsHandler } from '../components/shortcuts/GlobalShortcutsHandler';
import { ToastLogger } from '../components/ToastLogger';
import { Toaster } from '../components/ui/Toaster';
import { ServerStartupPage } from '../components/wizard/ServerStartupPage';
import { APP_BRANDING, appVersion } from '../lib/branding';
import { host } from '../lib/host';
import { ROUTES } from '../lib/routes';
import { CloseButton } from './CloseButton';
import { COMPONENTS_PATH, ComponentsPage } from './developmentScreens';
import { initializeGlobalEventListeners } from './globalEventListeners';
import { MainAppShell } from './MainAppShell';
import { NavigationHandler } from './NavigationHandler';
import { markRendererReady } from './showHandshake';
import { useSavedLanguage } from './useSavedLanguage';
import { whenPainted } from './whenPainted';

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
