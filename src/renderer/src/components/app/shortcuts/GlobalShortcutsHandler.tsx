/*
 * Registers the shortcuts that work across the window and hosts the reference of all shortcuts.
 * The reference is opened through a flag in the shortcuts store, and its code is loaded separately
 * from this component.
 */
import { Suspense, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { useRegisterShortcut } from '../../../hooks/useRegisterShortcut';
import { loadLater } from '../../../lib/load-later';
import { ROUTES } from '../../../lib/routes';
import { requiresAgreement } from '../../../stores/useNoticeStore';
import { useShortcutsStore } from '../../../stores/useShortcutsStore';
import { navigateWithDashboardLeaveGuard } from '../../../stores/useUIStateStore';
import { useGlobalKeyboardShortcuts } from './useGlobalKeyboardShortcuts';

const KeyboardShortcutsModal = loadLater(
  async () => (await import('./KeyboardShortcutsModal')).KeyboardShortcutsModal,
);

/** Handles the keyboard shortcuts of the whole window. Mounted once. */
export function GlobalShortcutsHandler() {
  useGlobalKeyboardShortcuts();
  const navigate = useNavigate();
  // Continues a wizard that the user left unfinished.
  const openWizard = () => {
    // Navigates only if no agreement is required; the leave guard then decides when the navigation
    // runs.
    if (!requiresAgreement(openWizard)) void navigateWithDashboardLeaveGuard(() => navigate(ROUTES.setup));
  };
  useRegisterShortcut('global.new-server', openWizard);
  const place = useLocation();
  useRegisterShortcut('global.upload-server-log', async () => {
    const { offerCurrentLog } = await import('../logs/offer-current-log');
    await offerCurrentLog(place);
  });
  const isOpen = useShortcutsStore((state) => state.isReferenceModalOpen);
  const [wasOpened, setWasOpened] = useState(false);
  // Setting state during rendering makes React render again at once, and the check of `wasOpened`
  // prevents a loop. The flag never returns to false, so the modal stays mounted after closing.
  if (isOpen && !wasOpened) setWasOpened(true);
  return <Suspense>{wasOpened && <KeyboardShortcutsModal />}</Suspense>;
}
