import { Outlet, useLocation } from 'react-router';
import { DialogBoundary } from '../components/app/DialogBoundary';
import { NoticeBanner } from '../components/app/notices/NoticeBanner';
import { ScreenBoundary } from '../components/app/ScreenBoundary';
import { NetworkStatusBanner } from '../components/app/status/NetworkStatusBanner';
import { ServiceStatusBanner } from '../components/app/status/ServiceStatusBanner';
import { AppMainSidebar } from './AppMainSidebar';

/** What there is to know about the world outside, and below it the rail and the screen beside it. The shell stands still; each screen scrolls inside itself. */
export function MainAppShell() {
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
