import { Tooltip } from 'radix-ui';
import { useEffect, useState } from 'react';
import { MemoryRouter, Route, Routes } from 'react-router';
import { CloseBehaviorDialog } from '../components/CloseBehaviorDialog';
import { HomeScreen } from '../components/home/HomeScreen';
import { GlobalShortcutsHandler } from '../components/shortcuts/GlobalShortcutsHandler';
import { ToastLogger } from '../components/ToastLogger';
import { Toaster } from '../components/ui/Toaster';
import { APP_BRANDING, appVersion } from '../lib/branding';
import { host } from '../lib/host';
import { COMPONENTS_PATH, ComponentsPage } from './developmentScreens';
import { initializeGlobalEventListeners } from './globalEventListeners';
import { MainAppShell } from './MainAppShell';
import { markRendererReady } from './showHandshake';
import { useSavedLanguage } from './useSavedLanguage';
import { whenPainted } from './whenPainted';

export function App() {
  const [showCloseBehaviorDialog, setShowCloseBehaviorDialog] = useState(false);

  useEffect(initializeGlobalEventListeners, []);
  useEffect(() => {
    document.title = `${APP_BRANDING.NAME} v${appVersion}`;
    void whenPainted().then(markRendererReady);
  }, []);
  useEffect(() => host().ipc.on('SHOW_CLOSE_BEHAVIOR_DIALOG', () => setShowCloseBehaviorDialog(true)), []);
  useSavedLanguage();

  return (
    <Tooltip.Provider delayDuration={400} skipDelayDuration={200}>
      <MemoryRouter>
        <GlobalShortcutsHandler />
        <Toaster />
        <ToastLogger />
        <Routes>
          <Route element={<MainAppShell />}>
            <Route path="/" element={<HomeScreen />} />
            {ComponentsPage && <Route path={COMPONENTS_PATH} element={<ComponentsPage />} />}
          </Route>
        </Routes>
        <CloseBehaviorDialog open={showCloseBehaviorDialog} onOpenChange={setShowCloseBehaviorDialog} />
      </MemoryRouter>
    </Tooltip.Provider>
  );
}
