/*
 * Builds the help dialog for the screen the user is on. The route, the active dashboard tab and
 * the selected server decide which guides appear and what their heading says. A warning comes
 * above the quick actions when that server is running but was found unreachable. Buttons either
 * open a product page, which leaves this dialog open, or hand over to another dialog, which closes
 * this one first.
 */
import { ArrowUpRight, FileSearch, LifeBuoy, MessagesSquare, Upload, WifiOff } from 'lucide-react';
import { useLocation } from 'react-router';
import { type DialogName, openDialog } from '../../../lib/dialog-events';
import { openProductPage } from '../../../lib/product-pages';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useServerStatusStore } from '../../../stores/useServerStatusStore';
import { useUIStateStore } from '../../../stores/useUIStateStore';
import { tabsOf } from '../../servers/dashboard/dashboard-tabs';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';

import { guidesFor } from './guides';
import { ServiceStatus } from './ServiceStatus';

/**
 * The parent owns the open state. The dialog itself, the close button and openInstead all report
 * through onOpenChange.
 */
interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** The server in the open dashboard, or in the last one. */
const useCurrentServer = () => {
  const selected = useUIStateStore((state) => state.selectedServerId);
  // Gives undefined when nothing is selected or the selected id is no longer in the list, so
  // callers have to check before using the server.
  return useServerListStore(({ servers }) => servers.find(({ id }) => id === selected));
};

/** Help for the current screen: problems first, then the information for support, then guides. */
export function HelpDialog({ open, onOpenChange }: Props) {
  // Tab labels are translated here as well as the help texts, so two namespaces are requested.
  // NotReachable needs only the common one.
  const { t } = useTranslation(['common', 'dashboard']);
  const { pathname, search } = useLocation();
  const shownTab = useUIStateStore((state) => state.activeDashboardTab);
  const server = useCurrentServer();
  // The tab in the store wins, and the address is used only when the store has null or undefined.
  // With no tab in the store, "?tab=backups" gives 'backups'; with neither, the result is null,
  // and guidesFor has to accept that.
  const tab = shownTab ?? new URLSearchParams(search).get('tab');
  // Looked up among the tabs of this very server, so a tab it does not have gives no label. The
  // guides heading then shows just " • Friday Survival" instead of " • Friday Survival (Backups)".
  const tabLabel = server && tabsOf(server).find(({ id }) => id === tab)?.label;
  /** Closes this dialog and opens another. */
  const openInstead = (dialog: DialogName) => {
    // Closing comes first, so that the two dialogs are not asked to be open at once.
    onOpenChange(false);
    openDialog(dialog);
  };

  // NotReachable is mounted whenever there is a server and decides for itself whether to show
  // anything. The guide names double as React keys and as parts of the translation keys, so each
  // guide needs a unique name with a Title and a Desc text.
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('common.help.title')}
      description={t('common.help.description')}
      width="large"
      footerNote={
        <Button variant="quiet" className="-ml-3" onClick={() => openInstead('whats-new')}>
          {t('common.help.releaseNotes')}
        </Button>
      }
      footer={<Button onClick={() => onOpenChange(false)}>{t('common.help.close')}</Button>}
    >
      <div className="flex flex-col gap-3">
        <ServiceStatus />
        {server && <NotReachable serverId={server.id} name={server.name} />}
        <section aria-label={t('common.help.quickActions')} className="mt-1">
          <h3 className="mb-2 text-xs font-medium text-muted">{t('common.help.quickActions')}</h3>
          <div className="grid grid-cols-4 gap-2 max-[40rem]:grid-cols-2">
            <Button size="large" className="text-sm!" onClick={() => openProductPage('website', '/discord')}>
              <MessagesSquare aria-hidden />
              {t('common.help.discord')}
            </Button>
            <Button size="large" className="text-sm!" onClick={() => openProductPage('support')}>
              <LifeBuoy aria-hidden />
              {t('common.help.supportCenter')}
            </Button>
            <Button
              size="large"
              className="text-sm!"
              title={t('common.help.uploadLogsTitle')}
              onClick={() => openInstead('upload-app-logs')}
            >
              <Upload aria-hidden />
              {t('common.help.uploadLogs')}
            </Button>
            <Button
              size="large"
              className="text-sm!"
              title={t('common.help.diagnosticsTitle')}
              onClick={() => openInstead('diagnostics')}
            >
              <FileSearch aria-hidden />
              {t('common.help.diagnostics')}
            </Button>
          </div>
        </section>
        <section aria-label={t('common.help.relevantGuides')} className="mt-1">
          <div className="mb-2 flex items-baseline justify-between gap-4 text-xs text-muted">
            <h3 className="truncate font-medium">
              {t('common.help.relevantGuides')}
              {server && ` • ${server.name}${tabLabel ? ` (${t(tabLabel)})` : ''}`}
            </h3>
            <span className="shrink-0">{t('common.help.pressF1')}</span>
          </div>
          <div className="grid grid-cols-2 gap-2 max-[40rem]:grid-cols-1">
            {guidesFor(pathname, tab).map(({ name, page, icon: Icon }) => (
              <button
                key={name}
                type="button"
                onClick={() => openProductPage('support', page)}
                className="group flex gap-3 rounded-xl border border-line-strong px-3.5 py-2.5 text-left transition-colors hover:bg-raised/50"
              >
                <Icon aria-hidden className="mt-0.5 size-4 shrink-0 text-muted" />
                <span className="min-w-0 flex-1">
                  <span className="block truncate font-medium">{t(`common.help.guides.${name}Title`)}</span>
                  <span className="line-clamp-2 text-xs text-muted">
                    {t(`common.help.guides.${name}Desc`)}
                  </span>
                </span>
                <ArrowUpRight
                  aria-hidden
                  className="mt-0.5 size-4 shrink-0 text-muted opacity-0 transition-opacity group-hover:opacity-100 group-focus-visible:opacity-100"
                />
              </button>
            ))}
          </div>
        </section>
      </div>
    </Dialog>
  );
}

interface NotReachableProps {
  readonly serverId: string;
  readonly name: string;
}

/** Shown when players cannot reach the user's server, with a way to solve that. */
function NotReachable({ serverId, name }: NotReachableProps) {
  const { t } = useTranslation('common');
  // Undefined when the store has no status for this server. The optional chaining below then leads
  // to no warning.
  const live = useServerStatusStore(({ statuses }) => statuses.get(serverId));
  // A server that is starting counts as running. For other states an earlier reachability result
  // is ignored, since a stopped server cannot be joined anyway.
  const isRunning = live?.status === 'online' || live?.status === 'starting';
  // The empty object keeps the destructuring from throwing when there is no status or no
  // reachability result yet.
  const { java, bedrock } = live?.reachability ?? {};
  // Only an explicit false counts as unreachable; undefined means not known and raises no alarm.
  // One failing edition is enough: java true with bedrock false shows the warning, while java true
  // with bedrock undefined does not.
  if (!isRunning || (java !== false && bedrock !== false)) return null;
  return (
    <section role="alert" className="flex items-center gap-3 rounded-xl bg-danger/15 p-3.5">
      <WifiOff aria-hidden className="size-4 shrink-0 self-start text-danger" />
      <div className="min-w-0 flex-1">
        <h3 className="truncate font-semibold">{t('common.help.serverNotReachableWithServer', { name })}</h3>
        <p className="text-xs text-muted">{t('common.help.serverNotReachableDesc')}</p>
      </div>
      <Button variant="main" onClick={() => openProductPage('support', '/troubleshooting/not-reachable/')}>
        {t('common.help.notReachableGuide')}
      </Button>
    </section>
  );
}
