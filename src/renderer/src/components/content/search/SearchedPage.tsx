/*
 * Shows one page of search results in one of four forms: cards, placeholders while loading, an
 * empty state or a failure state. The caller owns the search and passes in its outcome; this
 * component keeps no state and reports clicks through `onOpen` and `onRetry`. An empty page takes
 * its form from the first problem, while a page with cards or placeholders shows that problem as a
 * line above them. Cards are marked by comparing their projects with the owner's added content.
 */
import { useAnnouncedCount } from '../../../hooks/useAnnouncedCount';
import { failureText } from '../../../lib/failure-text';
import { failureIn } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { FailedState } from '../../ui/FailedState';
import { Notice } from '../../ui/Notice';
import { OfflineState } from '../../ui/OfflineState';
import { ProjectCardPlaceholder } from '../../ui/ProjectCard';
import { ScrollArea } from '../../ui/ScrollArea';
import type { FoundProject } from '../shared/found-project';
import { ResultCard } from '../shared/ResultCard';
import { PAGE_SIZE } from '../shared/search-results';
import { addedEntryOf, type ContentOwner } from './content-owner';

interface Props {
  readonly owner: ContentOwner;
  readonly query: string;
  readonly page: number;
  /** Undefined while loading. */
  readonly found: readonly FoundProject[] | undefined;
  /**
   * Can be filled while `found` has entries too, for example when one of two catalogues failed.
   */
  readonly problems: readonly unknown[];
  readonly isBusy: (project: FoundProject['project']) => boolean;
  readonly onOpen: (project: FoundProject) => void;
  readonly onRetry: () => void;
}

/** The padding has room for the focus rings of the cards. */
const GRID = 'grid grid-cols-2 gap-2 p-1 max-[56.25rem]:grid-cols-1';

/** One page of search results, or why there are none. */
export function SearchedPage({ owner, query, page, found, problems, isBusy, onOpen, onRetry }: Props) {
  const { t } = useTranslation('dashboard');
  useAnnouncedCount(query, found?.length);
  // Only the first problem is shown, even if several catalogues failed.
  const [problem] = problems;
  // While loading, `found?.length` is undefined, not 0, so a search under way passes this check
  // and reaches the placeholders below.
  if (found?.length === 0) {
    const className = 'min-h-0 flex-1';
    if (problem === undefined) {
      const title = query
        ? t('dashboard.mods.modSearchDialog.noResultsFor', { query })
        : t('dashboard.mods.modSearchDialog.searchForModsAbove');
      return <EmptyState title={title} className={className} />;
    }
    // A silent service gets the offline state, and any other failure gets the general one. Both
    // offer the same retry.
    return failureIn(problem).code === 'serviceSilent' ? (
      <OfflineState onRetry={onRetry} description={failureText(problem)} className={className} />
    ) : (
      <FailedState
        title={t('dashboard.mods.management.searchFailed')}
        description={failureText(problem)}
        onRetry={onRetry}
        className={className}
      />
    );
  }
  // From here on there are cards or placeholders, so a problem must not replace them: the results
  // that did arrive stay usable.
  return (
    <>
      {problem !== undefined && (
        <Notice
          form="line"
          tone="error"
          title={t('dashboard.mods.management.searchFailed')}
          action={
            <Button size="small" variant="quiet" className="-my-1" onClick={onRetry}>
              {t('errorPanel.tryAgain')}
            </Button>
          }
        >
          {failureText(problem)}
        </Notice>
      )}
      {/* The key makes each page start at its top. */}
      <ScrollArea key={`${query} ${page} ${found === undefined}`} fade className="-m-1 min-h-0 flex-1">
        {found ? (
          <ul className={GRID}>
            {found.map((entry) => {
              const { project } = entry;
              // The source is part of the key because one list can mix both catalogues, and an id
              // identifies a project only within its own catalogue.
              const key = `${project.source} ${project.id}`;
              // This also matches the same slug from the other catalogue, so a mod added from
              // Modrinth is marked on its CurseForge card as well.
              const isAdded = addedEntryOf(owner.added, project) !== undefined;
              return (
                <li key={key} data-entry={key}>
                  <ResultCard
                    project={project}
                    mark={isAdded ? 'chosen' : undefined}
                    note={isAdded ? t('dashboard.mods.cfModCard.added') : undefined}
                    busy={isBusy(project) ? t('dashboard.mods.cfModCard.installing') : undefined}
                    locked={project.isFlagged ? t('dashboard.mods.cfModCard.flaggedWarning') : undefined}
                    onOpen={() => onOpen(entry)}
                  />
                </li>
              );
            })}
          </ul>
        ) : (
          <div role="status" aria-label={t('common.loading')} data-loading-entries className={GRID}>
            {Array.from({ length: PAGE_SIZE }, (_, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the placeholders are identical.
              <ProjectCardPlaceholder key={index} size="normal" />
            ))}
          </div>
        )}
      </ScrollArea>
    </>
  );
}
