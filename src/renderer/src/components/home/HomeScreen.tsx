/*
 * Draws one centred column with a picture, a greeting, the preferences and a footer with the
 * application's name and version. The page holds no state: PreferencesCard reads and saves the
 * preferences itself and shows its own loading and failure. The footer's button exists only if
 * ComponentsPage is set, and leads to COMPONENTS_PATH.
 */
import { useNavigate } from 'react-router';
import { COMPONENTS_PATH, ComponentsPage } from '../../app/developmentScreens';
import { APP_BRANDING, appVersion } from '../../lib/branding';
import { useTranslation } from '../../locales/useTranslation';
import { BlockPicture } from '../pictures/BlockPicture';
import { LONELY_ISLAND } from '../pictures/scenes';
import { Button } from '../ui/Button';
import { ScrollArea } from '../ui/ScrollArea';
import { PreferencesCard } from './PreferencesCard';

/** The home of somebody who has no server yet. */
export function HomeScreen() {
  const { t } = useTranslation('dashboard');
  const navigate = useNavigate();
  // The column is at least as high as the screen, which centres short content; taller content
  // makes it grow, and ScrollArea scrolls it.
  return (
    <ScrollArea className="h-full">
      <div className="mx-auto flex min-h-screen w-full max-w-170 flex-col items-center justify-center px-5 py-5">
        <BlockPicture {...LONELY_ISLAND} className="w-80 rounded-xl" />
        <h1 className="mt-6 text-3xl font-semibold">
          {t('localServers.theOceanIs')}
          <span className="text-danger">{t('localServers.lonelyWord')}</span>
        </h1>
        <p className="mt-1 mb-6 text-center text-base text-muted">{t('localServers.settleIn')}</p>
        <PreferencesCard />
        <footer className="mt-3 flex h-7 items-center gap-2 text-xs text-faint">
          {APP_BRANDING.NAME} v{appVersion}
          {ComponentsPage && (
            <Button variant="quiet" size="small" onClick={() => navigate(COMPONENTS_PATH)}>
              Components
            </Button>
          )}
        </footer>
      </div>
    </ScrollArea>
  );
}
