/*
 * Shows the button that opens the filter panel, with a badge for the number of active filters. It
 * reads the same store that the panel writes, so the badge follows the changes while the popover
 * is open. The versions are passed through to the panel, and the count also decides whether the
 * panel offers a reset.
 */
import { SlidersHorizontal } from 'lucide-react';
import { Popover } from 'radix-ui';
import { Suspense } from 'react';
import { loadLater } from '../../../lib/load-later';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerListUIStore } from '../../../stores/useServerListUIStore';
import { Button } from '../../ui/Button';
import { filtersStatuses, filtersVersions } from './display-list';

/**
 * The dynamic import lets the panel load apart from the home screen. The empty block in `Suspense`
 * holds its place until then.
 */
const ServerFilters = loadLater(async () => (await import('./ServerFilters')).ServerFilters);

/** `versions` are those of all servers, the oldest first. */
export function ServerFiltersPopover({ versions }: { readonly versions: readonly string[] }) {
  const { t } = useTranslation('dashboard');
  const { statusFilters, versionRange, sortBy } = useServerListUIStore();
  // Counts kinds of filters, not chosen values: two statuses with the initial order give 1. The
  // search text is not counted, and a range that covers all versions adds nothing.
  const active = [
    filtersStatuses(statusFilters),
    filtersVersions(versionRange, versions),
    sortBy !== 'status', // the initial order
  ].filter(Boolean).length;

  return (
    <Popover.Root>
      <Popover.Trigger asChild>
        <Button variant={active ? 'soft' : 'quiet'}>
          <SlidersHorizontal aria-hidden />
          {t('localServers.filters')}
          {active > 0 && (
            <span className="grid size-4 place-items-center rounded-full bg-accent text-[0.625rem] text-on-accent">
              {active}
            </span>
          )}
        </Button>
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          aria-label={t('localServers.filtersAndSorting')}
          align="end"
          sideOffset={6}
          collisionPadding={8}
          className="z-30 w-80 animate-appear rounded-xl border border-line-strong bg-card p-4 shadow-card outline-none data-[state=closed]:animate-vanish"
        >
          <Suspense fallback={<div className="h-60" />}>
            <ServerFilters versions={versions} canReset={active > 0} />
          </Suspense>
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}
