/*
 * Lets the user pick a log file from a list that is split into ordinary logs and crash reports.
 * The selected name is controlled by the parent: choosing an item reports its name through
 * onValueChange, and the trigger changes once the new value comes back. Group and Item are the
 * building blocks of the list.
 */
import { Check, ChevronDown } from 'lucide-react';
import { Select } from 'radix-ui';
import { memo, type ReactNode } from 'react';
import type { ServerLogFile } from '#shared/types/contract/servers/logs';
import { cx } from '../../../../lib/cx';
import { formatDate } from '../../../../lib/log-lines';
import { useTranslation } from '../../../../locales/useTranslation';
import { Badge } from '../../../ui/Badge';
import { OPTION_LIST, TEXT_CONTROL } from '../../../ui/text-control';
import { CURRENT_LOG } from './console-session';

interface Props {
  /**
   * The names serve as React keys and as select values, so they have to be unique across both
   * groups.
   */
  readonly files: readonly ServerLogFile[];
  readonly value: string;
  readonly onValueChange: (fileName: string) => void;
  /** Called before the list opens. */
  readonly onOpen: () => void;
}

export const LogFileSelect = memo(function LogFileSelect({ files, value, onValueChange, onOpen }: Props) {
  const { t } = useTranslation('dashboard');
  // Any category other than a crash report is listed here, so a new category would appear among
  // the logs.
  const logs = files.filter(({ category }) => category !== 'crash-report');
  const crashReports = files.filter(({ category }) => category === 'crash-report');
  // Compares names instead of looking the file up, so the trigger shows its badge even while files
  // is still empty. In the list, the badges follow the isCurrent flag of each file.
  const isCurrent = value === CURRENT_LOG;
  // Radix reports both opening and closing here, and only opening is passed on. With no logs in
  // files, the first group still offers CURRENT_LOG, so the list has an entry to choose.
  return (
    <Select.Root value={value} onValueChange={onValueChange} onOpenChange={(open) => open && onOpen()}>
      <Select.Trigger
        aria-label={t('logs.selectLogPlaceholder')}
        title={value}
        className={cx(TEXT_CONTROL, 'flex h-8 items-center gap-2 pr-2 pl-2.5 font-medium')}
      >
        <span className="truncate">{value}</span>
        {isCurrent && <Badge tone="accent">{t('logs.badgeCurrent')}</Badge>}
        <ChevronDown className="size-4 shrink-0 text-muted" aria-hidden />
      </Select.Trigger>
      <Select.Portal>
        <Select.Content position="popper" sideOffset={4} collisionPadding={8} className={OPTION_LIST}>
          <Select.Viewport>
            <Group label={t('logs.serverLogsGroup', { count: logs.length })}>
              {logs.map(({ name, isCurrent, isCompressed }) => (
                <Item key={name} name={name}>
                  {isCurrent && <Badge tone="accent">{t('logs.badgeCurrent')}</Badge>}
                  {isCompressed && <Badge>Gz</Badge>}
                </Item>
              ))}
              {logs.length === 0 && <Item name={CURRENT_LOG} />}
            </Group>
            {crashReports.length > 0 && (
              <Group label={t('logs.crashReportsGroup', { count: crashReports.length })}>
                {crashReports.map(({ name, modifiedTime }) => (
                  <Item key={name} name={name}>
                    <Badge tone="danger">{t('logs.badgeCrash')}</Badge>
                    <span className="text-xs text-muted">{formatDate(modifiedTime)}</span>
                  </Item>
                ))}
              </Group>
            )}
          </Select.Viewport>
        </Select.Content>
      </Select.Portal>
    </Select.Root>
  );
});

/**
 * Select.Group ties the label to its items for screen readers; the label itself cannot be chosen.
 */
function Group({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  return (
    <Select.Group>
      <Select.Label className="px-2 py-1 text-xs text-muted">{label}</Select.Label>
      {children}
    </Select.Group>
  );
}

/**
 * Only the name is inside ItemText, which is what Radix matches when the user types to find an
 * item. Badges and dates are passed as children and stay outside it. The tick appears on the
 * selected item alone.
 */
function Item({ name, children }: { readonly name: string; readonly children?: ReactNode }) {
  return (
    <Select.Item
      value={name}
      className="flex h-8 cursor-pointer items-center gap-2 rounded-md px-2 outline-none data-highlighted:bg-raised"
    >
      <Select.ItemText>{name}</Select.ItemText>
      {children}
      <Select.ItemIndicator className="ml-auto pl-4 text-accent">
        <Check className="size-4" aria-hidden />
      </Select.ItemIndicator>
    </Select.Item>
  );
}
