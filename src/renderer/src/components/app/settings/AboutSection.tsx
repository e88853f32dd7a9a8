/*
 * Shows the version, opens the help dialogs through openDialog and hands its web links to
 * openProductPage as a site and a path. Nothing here reads or edits the settings draft, so it all
 * works without saving. The version badge keeps its own click counter, and enough quick clicks on
 * it open the changelog page.
 */
import { Activity, ExternalLink, Keyboard, Newspaper, Upload } from 'lucide-react';
import { useRef } from 'react';
import { toast } from 'sonner';
import { appVersion } from '../../../lib/branding';
import { openDialog } from '../../../lib/dialog-events';
import { openProductPage } from '../../../lib/product-pages';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { UpdateCheckButton } from '../updates/UpdateCheckButton';
import { SettingsGroup } from './SettingsGroup';
import { SupportIds } from './SupportIds';

/**
 * Each entry is a text key, a site and a path on that site. The text key is also the React key of
 * the button, so it has to stay unique. The const assertion keeps the literal types for t and
 * openProductPage.
 */
const LINKS = [
  ['about.website', 'website', ''],
  ['about.eula', 'website', '/eula'],
  ['about.discord', 'website', '/discord'],
  ['about.supportCenter', 'support', ''],
  ['about.status', 'status', ''],
  ['about.koFi', 'website', '/ko-fi'],
] as const;

/**
 * Matches anywhere in the version and in any letter case, so 2.0.0-rc.1 and 2.0.0-Beta both count
 * and get the same badge.
 */
const isPreRelease = /beta|alpha|rc/i.test(appVersion);

/**
 * Limits the pause between two neighbouring clicks, not the length of the whole series.
 */
const MAX_CLICK_INTERVAL_MS = 1200;
const CLICKS_TO_CHANGELOG = 7;

/** Repeated clicks on the version open the release notes of all versions. */
function VersionBadge() {
  const { t } = useTranslation('settings');
  // A ref keeps the count between renders without causing one on each click.
  const clicks = useRef({ count: 0, last: 0 });
  const onClick = () => {
    const now = Date.now();
    const { count, last } = clicks.current;
    // A pause of 1199 ms adds to the count, while one of 1200 ms starts again at 1. The very first
    // click also gives 1, because last is still 0 and the difference is huge.
    clicks.current = { count: now - last < MAX_CLICK_INTERVAL_MS ? count + 1 : 1, last: now };
    if (clicks.current.count < CLICKS_TO_CHANGELOG) return;
    // Starts over, so an eighth quick click counts as 1 and the page opens again only after seven
    // more.
    clicks.current = { count: 0, last: now };
    toast.info(t('about.openingChangelog'));
    openProductPage('website', '/blog?tag=change-log');
  };
  return (
    // biome-ignore lint/a11y: a hidden extra, not a control.
    <span onClick={onClick}>
      <Badge className="tabular-nums">v{appVersion}</Badge>
    </span>
  );
}

/** The version, and everything that helps with a problem. */
export function AboutSection() {
  const { t } = useTranslation('settings');
  return (
    <SettingsGroup title={t('about.title')}>
      <div className="flex flex-col gap-3 p-4">
        <div>
          <p className="flex items-center gap-2 font-medium">
            {t('about.appName')}
            <VersionBadge />
            {isPreRelease && <Badge tone="accent">Beta</Badge>}
          </p>
          <p className="text-xs text-muted">{t('about.tagline')}</p>
        </div>
        <UpdateCheckButton />
        <div className="grid grid-cols-2 gap-2">
          <Button onClick={() => openDialog('whats-new')}>
            <Newspaper aria-hidden />
            {t('about.whatsNew')}
          </Button>
          <Button variant="soft" onClick={() => openDialog('diagnostics')}>
            <Activity aria-hidden />
            {t('about.systemDiagnostics')}
          </Button>
          <Button title={t('about.uploadAppLogsTitle')} onClick={() => openDialog('upload-app-logs')}>
            <Upload aria-hidden />
            {t('about.uploadAppLogs')}
          </Button>
          <Button onClick={() => openDialog('keyboard-shortcuts')}>
            <Keyboard aria-hidden />
            {t('about.keyboardShortcuts')}
          </Button>
        </div>
        <div>
          <p className="text-xs text-muted">{t('about.needHelp')}</p>
          <div className="-ml-2.5 flex flex-wrap">
            {LINKS.map(([label, site, path]) => (
              <Button key={label} variant="quiet" size="small" onClick={() => openProductPage(site, path)}>
                {t(label)}
                <ExternalLink aria-hidden className="size-3.5!" />
              </Button>
            ))}
          </div>
        </div>
      </div>
      <SupportIds />
    </SettingsGroup>
  );
}
