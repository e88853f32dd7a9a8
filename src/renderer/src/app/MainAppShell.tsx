/*
 * Stacks the banners above a row with the sidebar and the current route's screen. The service and
 * notice banners each have their own boundary, apart from the one around the screen.
 */
import { Outlet, useLocation } from 'react-router';
import { DialogBoundary } from '../components/app/DialogBoundary';
import { NoticeBanner } from '../components/app/notices/NoticeBanner';
import { NetworkStatusBanner } from '../components/app/status/NetworkStatusBanner';
import { ServiceStatusBanner } from '../components/app/status/ServiceStatusBanner';
import { ScreenBoundary } from '../components/ui/ScreenBoundary';
import { AppMainSidebar } from './AppMainSidebar';

/** The service notices, and below them the rail beside the current screen. Each screen scrolls on its own. */
export function MainAppShell() {
  // The path is the key of the screen's boundary, so a new path mounts a fresh boundary and an
  // earlier screen's error does not carry over.
  const { pathname } = useLocation();
  return (
    <div className="flex h-full flex-col">
      <NetworkStatusBanner />
      <DialogBoundary>
        <ServiceStatusBanner />
      </DialogBoundary>
      <DialogBoundary>
        <NoticeBanner />
      </DialogBoundary>
      <div className="flex min-h-0 flex-1">
        <AppMainSidebar />
        <main className="min-w-0 flex-1 overflow-hidden">
          <ScreenBoundary key={pathname}>
            <Outlet />
          </ScreenBoundary>
        </main>
      </div>
    </div>
  );
}
