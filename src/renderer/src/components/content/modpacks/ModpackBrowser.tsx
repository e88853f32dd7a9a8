/*
 * Shows a search field, filters and one page of modpack cards, and leads from a card to the choice
 * of a version. The search itself is kept in useModpackSearchStore: filters and source are written
 * there at once, typed text with a delay. Whatever is stored there goes into useResultPages, whose
 * results, failures and page numbers supply the cards and the line below them. A click on a card
 * only opens PackDetails; the parent hears of a choice when a version is confirmed there.
 */
import { CircleAlert, Search } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { ContentProject } from '#shared/types/content';
import { useAnnouncedCount } from '../../../hooks/useAnnouncedCount';
import { failureText } from '../../../lib/failure-text';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { FailedState } from '../../ui/FailedState';
import { FilterButton } from '../../ui/FilterButton';
import { Input } from '../../ui/Input';
import { Menu } from '../../ui/Menu';
import { Pager } from '../../ui/Pager';
import { ProjectCardPlaceholder } from '../../ui/ProjectCard';
import type { ProjectDetails } from '../shared/project-details';
import { ResultCard } from '../shared/ResultCard';
import { SOURCES } from '../shared/SourceMark';
import { useResultPages } from '../shared/useResultPages';
import { FitFilters } from './FitFilters';
import { PackDetails } from './PackDetails';
import type { Fit } from './pack-choice';
import { PAGE_SIZE, searchPacks } from './pack-search';
import type { PackVersion } from './pack-versions';
import { useModpackSearchStore } from './useModpackSearchStore';

interface Props {
  /** The id of the chosen modpack. */
  readonly chosenId: string | undefined;
  /** The game versions for the filter, the newest first. */
  readonly gameOptions: readonly string[];
  /**
   * Called after the dialog has read the modpack, with the version that PackDetails returns and
   * not with a search result.
   */
  readonly onChoose: (pack: ContentProject, version: PackVersion) => void;
}

/** The search starts when the user has stopped typing for this long. */
const DEBOUNCE_MS = 280;

/** The text in the search field, and the searched text, which follows after a pause or with Enter. */
function useTypedQuery() {
  const { query, change } = useModpackSearchStore();
  // The stored query is only the initial value. If the query is changed elsewhere while this is
  // mounted, the field keeps its own text.
  const [text, setText] = useState(query);
  // This also runs on mount, where it writes the stored query back, trimmed, after the delay.
  useEffect(() => {
    const timer = setTimeout(() => change({ query: text.trim() }), DEBOUNCE_MS);
    // Each keystroke cancels the timer of the one before: "a" at 0 ms and "ab" at 100 ms give a
    // single search for "ab" at 380 ms. Unmounting cancels it too, so text typed just before that
    // is not stored.
    return () => clearTimeout(timer);
  }, [text, change]);
  // Enter does not stop the running timer, which later writes the same text once more.
  return { text, setText, apply: () => change({ query: text.trim() }) };
}

/** Searches both catalogues for modpacks that support servers. */
export function ModpackBrowser({ chosenId, gameOptions, onChoose }: Props) {
  const { t, language } = useTranslation('setup');
  // FitFilters calls change with one list alone, and the source menu with the source alone, so
  // change has to leave the other fields as they are.
  const { query, gameVersions, loaders, source, change } = useModpackSearchStore();
  const { text, setText, apply } = useTypedQuery();
  // A copy of the filters at the time of the click. If the search changes later, the opened
  // modpack keeps the filters it was opened with.
  const [opened, setOpened] = useState<{ readonly details: ProjectDetails; readonly fit: Fit }>();
  // Kept apart from the opened modpack, so that closing hides the dialog without unmounting it.
  // The same modpack opened again with the same filters still has the version picked before.
  const [isOpen, setIsOpen] = useState(false);
  const search = { query, gameVersions, loaders };
  // The search object and the function are new in every render, so they cannot show whether the
  // search has changed. The string can: equal values in the same order give the same key.
  const pages = useResultPages(
    (signal) => searchPacks(search, source, signal),
    JSON.stringify([search, source]),
    PAGE_SIZE,
  );
  const { found, page, pageCount, problems, total, show, retry, readAhead } = pages;
  // While there are no results yet, this passes undefined. An empty list counts as a result and
  // gives a number, with the length of the list used if no total is known.
  useAnnouncedCount(query, found && (total ?? found.length));

  // The texts for a single catalogue are used only if there is a query. With filters alone, or
  // with both catalogues, the general text is shown.
  const nothingFound = () => {
    if (!query || source === 'all') return t('setup.modpack.search.noMatches');
    return source === 'modrinth'
      ? t('setup.modpack.search.noModpacksFound')
      : t('setup.modpack.search.noCfResults', { query });
  };
  const sources = [
    { id: 'all', label: t('setup.modpack.sourceBoth') },
    { id: 'modrinth', label: SOURCES.modrinth.name },
    { id: 'curseforge', label: SOURCES.curseforge.name },
  ] as const;
  // If one catalogue fails while there are cards to show, the cards stay. The first failure then
  // takes the place of the page information, and a button to retry appears at the right. With no
  // cards at all, Results shows the failure instead.
  return (
    <div className="@container flex flex-1 flex-col gap-3">
      <search className="flex flex-wrap gap-2">
        <Input
          name="wizard-modpack-browse-search"
          icon={<Search aria-hidden />}
          aria-label={t('setup.modpack.search.placeholder')}
          placeholder={t('setup.modpack.search.placeholder')}
          maxLength={128}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => event.key === 'Enter' && apply()}
          className="min-w-60 flex-1"
        />
        <FitFilters
          gameVersions={gameVersions}
          loaders={loaders}
          gameOptions={gameOptions}
          onChange={change}
        />
        <Menu
          align="start"
          entries={sources.map(({ id, label }) => ({
            kind: 'check',
            id,
            label,
            checked: source === id,
            // The new state is ignored, so a click on the current source keeps it and exactly one
            // entry is always checked.
            onCheckedChange: () => change({ source: id }),
          }))}
        >
          <FilterButton
            label={t('setup.modpack.source')}
            activeValue={source === 'all' ? undefined : SOURCES[source].name}
          />
        </Menu>
      </search>
      <Results found={found} nothing={nothingFound()} problems={problems} onRetry={retry}>
        {(details) => (
          <ResultCard
            key={`${details.project.source} ${details.project.id}`}
            size="large"
            project={details.project}
            label={t('setup.modpackResult.selectModpack', { title: details.project.name })}
            mark={details.project.id === chosenId ? 'chosen' : undefined}
            locked={details.project.isFlagged ? t('setup.modpackResult.flagged') : undefined}
            onOpen={() => {
              setOpened({ details, fit: { gameVersions, loaders } });
              setIsOpen(true);
            }}
          />
        )}
      </Results>
      {/* Failures are shown beside the pager, so that nothing moves. */}
      <div className="mt-auto grid min-h-7 grid-cols-[minmax(0,1fr)_auto_minmax(0,1fr)] items-center gap-3">
        <div className="col-start-1">
          {found && found.length > 0 && <Problem problem={problems[0]} />}
          {found && problems.length === 0 && Boolean(total) && (
            <p className="truncate text-xs text-muted">
              {t('setup.modpack.search.pageInfo', {
                total: Number(total).toLocaleString(language),
                current: page,
                pages: pageCount,
              })}
            </p>
          )}
        </div>
        {pageCount > 1 && (
          <div className="col-start-2" onPointerEnter={readAhead}>
            <Pager page={page} pageCount={pageCount} onPageChange={show} />
          </div>
        )}
        {found && found.length > 0 && problems.length > 0 && (
          <Button size="small" variant="quiet" className="col-start-3 justify-self-end" onClick={retry}>
            {t('errorPanel.tryAgain')}
          </Button>
        )}
      </div>
      {opened && (
        <PackDetails
          // The key gives each modpack its own state, which begins with the filters of the search.
          key={JSON.stringify([opened.details.project.source, opened.details.project.id, opened.fit])}
          found={opened.details}
          fit={opened.fit}
          open={isOpen}
          onClose={() => setIsOpen(false)}
          onChoose={(pack, version) => {
            setIsOpen(false);
            onChoose(pack, version);
          }}
        />
      )}
    </div>
  );
}

/** Why one of the catalogues has not answered. */
function Problem({ problem }: { readonly problem: unknown }) {
  // The caller passes the first entry of a list that may be empty, so undefined means that nothing
  // failed.
  if (problem === undefined) return null;
  const text = failureText(problem);
  return (
    <p role="alert" title={text} className="flex items-center gap-2 text-xs text-danger">
      <CircleAlert aria-hidden className="size-4 shrink-0" />
      <span className="truncate">{text}</span>
    </p>
  );
}

interface ResultsProps {
  /**
   * Undefined shows placeholders; an empty list shows the text for no results or the failure.
   */
  readonly found: readonly ProjectDetails[] | undefined;
  /** The text shown when there are no results. */
  readonly nothing: string;
  /**
   * Just the first one is described, and only if the list of results is empty.
   */
  readonly problems: readonly unknown[];
  readonly onRetry: () => void;
  readonly children: (details: ProjectDetails) => ReactNode;
}

/**
 * One placeholder for each card of a full page, here 0 to 5, so the grid has the same number of
 * places while it loads.
 */
const PLACES = Array.from({ length: PAGE_SIZE }, (_, place) => place);

function Results({ found, nothing, problems, onRetry, children }: ResultsProps) {
  const { t } = useTranslation('setup');
  const [problem] = problems;
  // Without results, undefined is not equal to 0, so loading does not end up here. A failure goes
  // before the text for no results, because an empty list proves nothing if a catalogue did not
  // answer.
  if (found?.length === 0) {
    return problem === undefined ? (
      <EmptyState title={nothing} className="flex-1" />
    ) : (
      <FailedState
        title={t('setup.modpack.searchError')}
        description={failureText(problem)}
        onRetry={onRetry}
        className="flex-1"
      />
    );
  }
  // The change to two columns depends on the width of the container that ModpackBrowser declares,
  // not on the window.
  return (
    <div aria-busy={!found} className="grid gap-2 @2xl:grid-cols-2">
      {found
        ? found.map(children)
        : PLACES.map((place) => <ProjectCardPlaceholder key={place} size="large" />)}
    </div>
  );
}
