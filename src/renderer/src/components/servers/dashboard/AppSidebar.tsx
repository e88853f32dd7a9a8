import { ChevronsLeft, ChevronsRight, ExternalLink, Folder, type LucideIcon } from 'lucide-react';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useRegisterShortcut } from '../../../hooks/useRegisterShortcut';
import { cx } from '../../../lib/cx';
import type { ServerDashboardTab } from '../../../lib/dashboard-tabs';
import { useTranslation } from '../../../locales/useTranslation';
import { ScrollArea } from '../../ui/ScrollArea';
import { Tooltip } from '../../ui/Tooltip';
import { openServerFolder } from '../shared/open-server-folder';
import { usePlayerCount } from '../shared/usePlayerLimit';
import { tabsOf } from './dashboard-tabs';

interface Props {
  readonly server: ServerRecord;
  readonly shownTab: ServerDashboardTab;
  readonly onTabChange: (tab: ServerDashboardTab) => void;
  /** Whether the tabs show their labels, or only icons. */
  readonly isWide: boolean;
  readonly onToggleWidth: () => void;
}

/** The tabs of the dashboard, and a button that opens the server's folder. */
export function AppSidebar({ server, shownTab, onTabChange, isWide, onToggleWidth }: Props) {
  const { t } = useTranslation('dashboard');
  const playing = useLiveStatus(server.id, ({ onlinePlayers }) => onlinePlayers.length) ?? 0;
  const playerCount = usePlayerCount(server.id, playing);
  return (
    <nav
      aria-label={t('sidebar.navigation')}
      className={cx('flex shrink-0 flex-col border-r pb-2', isWide ? 'w-46' : 'w-13')}
    >
      <ScrollArea fade className="min-h-0 flex-1">
        <div className="flex flex-col gap-0.5 p-2">
          {tabsOf(server).map(({ id, icon, label, digit }) => (
            <Item
              key={id}
              icon={icon}
              label={t(label)}
              digit={digit}
              count={id === 'players' ? playerCount : undefined}
              isWide={isWide}
              isShown={id === shownTab}
              onClick={() => onTabChange(id)}
            />
          ))}
          <Item
            icon={Folder}
            label={t('sidebar.serverFiles')}
            digit={0}
            leavesWindow
            isWide={isWide}
            onClick={() => void openServerFolder(server)}
          />
        </div>
      </ScrollArea>
      <div className="mx-2 border-t pt-2">
        <Item
          icon={isWide ? ChevronsLeft : ChevronsRight}
          label={t(isWide ? 'sidebar.collapse' : 'sidebar.expand')}
          isWide={isWide}
          onClick={onToggleWidth}
        />
      </div>
    </nav>
  );
}

interface ItemProps {
  readonly icon: LucideIcon;
  readonly label: string;
  /** Opens the tab together with Alt or Ctrl. */
  readonly digit?: number;
  /** The number of items in the tab. */
  readonly count?: string;
  readonly isWide: boolean;
  readonly isShown?: boolean;
  /** Whether the button opens something outside the application. */
  readonly leavesWindow?: boolean;
  readonly onClick: () => void;
}

function Item(props: ItemProps) {
  const { icon: Icon, label, digit, count, isWide, isShown = false, leavesWindow, onClick } = props;
  useRegisterShortcut(`dashboard.tab-${digit}`, onClick, 'dashboard', digit !== undefined);
  const button = (
    <button
      type="button"
      aria-label={isWide ? undefined : label}
      title={isWide ? label : undefined}
      aria-current={isShown ? 'page' : undefined}
      onClick={onClick}
      className={cx(
        'flex h-8 w-full items-center gap-2.5 rounded-lg px-2.5 font-medium transition-colors',
        isShown ? 'bg-accent-soft text-accent' : 'text-muted hover:bg-raised hover:text-text',
      )}
    >
      <Icon className="size-4 shrink-0" aria-hidden />
      {isWide && <span className="truncate">{label}</span>}
      {isWide && count && (
        <span className="ml-auto shrink-0 rounded-md bg-raised px-1.5 text-xs/5 tabular-nums">{count}</span>
      )}
      {isWide && leavesWindow && <ExternalLink className="ml-auto size-3.5 shrink-0" aria-hidden />}
    </button>
  );
  return isWide ? (
    button
  ) : (
    <Tooltip text={count ? `${label} (${count})` : label} side="right">
      {button}
    </Tooltip>
  );
}
