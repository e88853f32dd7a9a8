import { Outlet, useLocation } from 'react-router';
import { ScreenBoundary } from '../components/app/ScreenBoundary';
import { AppMainSidebar } from './AppMainSidebar';

/** The rail and the screen beside it. The shell stands still; each screen scrolls inside itself. */
export function MainAppShell() {
  const { pathname } = useLocation();
  return (
    <div className="flex h-full">
      <AppMainSidebar />
      <main className="min-w-0 flex-1 overflow-hidden">
        <ScreenBoundary key={pathname}>
          <Outlet />
        </ScreenBoundary>
      </main>
    </div>
  );
}
