import { ChevronsLeft, ChevronsRight, Folder, type LucideIcon } from 'lucide-react';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { Tooltip } from '../../ui/Tooltip';
import { DASHBOARD_TABS, type ShownTab } from './tabs';

interface Props {
  readonly shownTab: ShownTab;
  readonly onTabChange: (tab: ShownTab) => void;
  readonly openServerFolder: () => void;
  /** With labels, or with icons alone. */
  readonly isWide: boolean;
  readonly onToggleWidth: () => void;
}

/** The tabs of the dashboard, and the way to the server's files. */
export function AppSidebar({ shownTab, onTabChange, openServerFolder, isWide, onToggleWidth }: Props) {
  const { t } = useTranslation('dashboard');
  return (
    <nav
      aria-label={t('common.sidebar.navigation')}
      className={cx('flex shrink-0 flex-col gap-0.5 border-r p-2', isWide ? 'w-44' : 'w-13')}
    >
      {DASHBOARD_TABS.map(({ id, icon, label }) => (
        <Item
          key={id}
          icon={icon}
          label={t(label)}
          isWide={isWide}
          isShown={id === shownTab}
          onClick={() => onTabChange(id)}
        />
      ))}
      <Item icon={Folder} label={t('sidebar.serverFiles')} isWide={isWide} onClick={openServerFolder} />
      <div className="mt-auto border-t pt-2">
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
  readonly isWide: boolean;
  readonly isShown?: boolean;
  readonly onClick: () => void;
}

function Item({ icon: Icon, label, isWide, isShown = false, onClick }: ItemProps) {
  const button = (
    <button
      type="button"
      aria-label={label}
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
    </button>
  );
  return isWide ? (
    button
  ) : (
    <Tooltip text={label} side="right">
      {button}
    </Tooltip>
  );
}
