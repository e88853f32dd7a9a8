/*
 * Lets the user search for mods or plugins, open a result and add or remove it, or upload files if
 * the owner accepts them. The outer component holds the filters, the additions and the question
 * about browser downloads; Search turns the filters and the owner's limits into one request and
 * shows its pages. A file chosen in the details goes to the additions, which can ask a question
 * that covers the results until it is answered. The game version of the additions flows back into
 * the next request as the proposed version.
 */
import { Upload } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { toast } from 'sonner';
import { editionOf, serverKindOf } from '#shared/rules/server-kinds';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Notice } from '../../ui/Notice';
import { Pager } from '../../ui/Pager';
import type { FoundProject } from '../shared/found-project';
import { PAGE_SIZE } from '../shared/search-results';
import { useResultPages } from '../shared/useResultPages';
import { type ContentSearch, type SearchedSource, searchContent } from './catalogues';
import type { ContentOwner } from './content-owner';
import { ModDetailsModal } from './ModDetailsModal';
import { SearchedPage } from './SearchedPage';
import { SearchFilters } from './SearchFilters';
import { UploadModFileDialog } from './UploadModFileDialog';
import { useAdditions } from './useAdditions';
import { useBrowserQuestion } from './useBrowserQuestion';

interface Filters {
  readonly query: string;
  readonly source: SearchedSource;
  /** Undefined while the proposed version is used; empty for any. */
  readonly gameVersion?: string;
}

/**
 * Has no gameVersion, so a reset also returns to the proposed version.
 */
const NO_FILTERS: Filters = { query: '', source: 'all' };

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly owner: ContentOwner;
  /** Keeps the search when the dialog closes. */
  readonly keepsFilters?: boolean;
}

/** Searches both catalogues for mods or plugins and adds them to the owner's list. */
export function ModSearchDialog({ open, onOpenChange, owner, keepsFilters }: Props) {
  const { t } = useTranslation('dashboard');
  const { content, side, serverType, loader, addFiles } = owner;
  // Lives in this component, because the decision to keep or reset the filters is made where the
  // dialog is closed.
  const [filters, setFilters] = useState(NO_FILTERS);
  const [isUploading, setIsUploading] = useState(false);
  const question = useBrowserQuestion(open);
  // The additions get question.ask so that they can put a question to the user. While one is open,
  // question.asked holds the name to show, and question.answer passes on the reply.
  const additions = useAdditions(owner, question.ask);
  // A Bedrock server gets a notice instead of the search, but the upload button in the footer does
  // not depend on this.
  const isBedrock = editionOf(serverType) === 'bedrock';
  // Affects only the dialog title and the upload dialog. The search itself works with content and
  // side separately.
  const isPlugin = content === 'plugins' && side === 'server';

  // The Done button and the dialog's own closing both go through here, so the filters are reset in
  // either case unless keepsFilters is set.
  const change = (next: boolean) => {
    if (!next && !keepsFilters) setFilters(NO_FILTERS);
    onOpenChange(next);
  };
  // While a question is open, Escape answers it with no. The upload dialog is a sibling of the
  // search dialog and also depends on open, so it does not stay behind when the search closes.
  return (
    <>
      <Dialog
        open={open}
        onOpenChange={change}
        onEscape={question.asked === undefined ? undefined : () => question.answer(false)}
        width="wider"
        height={680}
        fills
        title={
          isPlugin
            ? t('dashboard.mods.modSearchDialog.addPaperServerPlugins')
            : t('dashboard.mods.modSearchDialog.addModsTitle', {
                loader: serverKindOf(loader)?.label ?? loader,
                side: t(
                  side === 'client'
                    ? 'dashboard.mods.modSearchDialog.sideClient'
                    : 'dashboard.mods.modSearchDialog.sideServer',
                ),
              })
        }
        footerNote={
          addFiles && (
            <Button variant="quiet" className="-ml-3" onClick={() => setIsUploading(true)}>
              <Upload aria-hidden />
              {t('dashboard.mods.modSearchDialog.uploadJar')}
            </Button>
          )
        }
        footer={
          <Button variant="main" className="min-w-24" onClick={() => change(false)}>
            {t('dashboard.mods.modSearchDialog.done')}
          </Button>
        }
      >
        {isBedrock ? (
          <Notice tone="warning" title={t('dashboard.mods.modSearchDialog.searchUnavailableTitle')}>
            {t('dashboard.mods.modSearchDialog.searchUnavailableDesc')}
          </Notice>
        ) : (
          <Search
            owner={owner}
            filters={filters}
            onFiltersChange={setFilters}
            additions={additions}
            onUpload={addFiles && (() => setIsUploading(true))}
          >
            {question.asked !== undefined && (
              <BrowserQuestion
                name={question.asked}
                content={content}
                onAnswer={(wantsTo) => {
                  // Either reply has to be passed on, so this comes before the early return. The
                  // hint about the manual download follows only after a yes.
                  question.answer(wantsTo);
                  if (!wantsTo) return;
                  toast.info(t('dashboard.mods.modSearchDialog.cfManualToastTitle'), {
                    description: t('dashboard.mods.modSearchDialog.cfManualToastDesc'),
                    duration: 9000,
                  });
                }}
              />
            )}
          </Search>
        )}
      </Dialog>
      {addFiles && (
        <UploadModFileDialog
          open={open && isUploading}
          onOpenChange={setIsUploading}
          onUpload={addFiles}
          isPlugin={isPlugin}
        />
      )}
    </>
  );
}

interface SearchProps {
  readonly owner: ContentOwner;
  readonly filters: Filters;
  readonly onFiltersChange: (filters: Filters) => void;
  /**
   * Created by the parent, so the question and the results refer to the same running additions.
   */
  readonly additions: ReturnType<typeof useAdditions>;
  /**
   * Left out if the owner takes no files, which also hides the upload button among the filters.
   */
  readonly onUpload?: () => void;
  /** A question above the dialog that the user has to answer first. */
  readonly children: ReactNode;
}

function Search({ owner, filters, onFiltersChange, additions, onUpload, children }: SearchProps) {
  const { content, side, loader, isVersionOpen, gameVersion: ownVersion = '' } = owner;
  // Added content limits the version of the rest. The filter changes at once, because a later change would move the
  // results under the pointer.
  const proposed = ownVersion || (additions.gameVersion ?? '');
  // Only undefined falls back to the proposal, so the empty string for any version is kept. If the
  // filter is unset, the owner has no version and the additions report "1.20.1", the search uses
  // "1.20.1"; after the user chooses any version, it uses the empty string. If the version is not
  // open, the filter is ignored.
  const gameVersion = isVersionOpen ? (filters.gameVersion ?? proposed) : ownVersion;
  const { query, source } = filters;
  // The query is trimmed here and not in the filters, so a space at the end stays in the input but
  // does not count as a different search.
  const contentSearch: ContentSearch = {
    query: query.trim(),
    gameVersion,
    isVersionOpen,
    loader,
    content,
    side,
    source,
  };
  // The request object is new on each render, so its JSON text serves as the key that tells
  // whether the search has changed. Anything that affects the results must therefore be part of
  // contentSearch. The signal is handed on so that a request can be aborted.
  const search = useResultPages(
    (signal) => searchContent(contentSearch, signal),
    JSON.stringify(contentSearch),
    PAGE_SIZE,
  );
  // The result whose details are open; undefined means that the details are closed.
  const [opened, setOpened] = useState<FoundProject>();
  const { page, pageCount, found } = search;

  // While a question is shown, inert keeps the pointer and the keyboard focus away from the
  // filters and results below it. The parent passes false when there is no question, which Boolean
  // turns into an active area. Moving the pointer to the pager calls readAhead before a click is
  // made.
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <div inert={Boolean(children)} className="flex min-h-0 flex-1 flex-col gap-3">
        <SearchFilters
          content={content}
          query={query}
          onQueryChange={(next) => onFiltersChange({ ...filters, query: next })}
          source={source}
          onSourceChange={(next) => onFiltersChange({ ...filters, source: next })}
          gameVersion={gameVersion}
          onGameVersionChange={
            isVersionOpen ? (next) => onFiltersChange({ ...filters, gameVersion: next }) : undefined
          }
          onUpload={onUpload}
        />
        <SearchedPage
          owner={owner}
          query={query.trim()}
          page={page}
          found={found}
          problems={search.problems}
          isBusy={additions.isBusy}
          onOpen={setOpened}
          onRetry={search.retry}
        />
        <div
          className="-mt-3 flex h-10.5 shrink-0 items-center justify-center"
          onPointerEnter={search.readAhead}
        >
          {pageCount > 1 && <Pager page={page} pageCount={pageCount} onPageChange={search.show} />}
        </div>
      </div>
      {children}
      {opened && (
        <ModDetailsModal
          owner={owner}
          found={opened}
          gameVersion={gameVersion}
          isBusy={additions.isBusy(opened.project)}
          onClose={() => setOpened(undefined)}
          onAdd={(file) => {
            // The addition gets the game version and loader of the current search, not just the
            // file. The details close at once, and the progress shows through isBusy in the
            // results.
            additions.start({ project: opened.project, file, gameVersion, loader });
            setOpened(undefined);
          }}
          onRemove={(added) => {
            // Not awaited, so the details close without waiting for the removal.
            void owner.remove(added);
            setOpened(undefined);
          }}
        />
      )}
    </div>
  );
}

/** Asks whether to download a file in a browser window, because the catalogue refuses other downloads. */
function BrowserQuestion({
  name,
  content,
  onAnswer,
}: {
  readonly name: string;
  readonly content: ContentOwner['content'];
  readonly onAnswer: (wantsTo: boolean) => void;
}) {
  const { t } = useTranslation('dashboard');
  // State instead of a ref object, because setting it renders again and runs the effect below once
  // the button exists.
  const [main, setMain] = useState<HTMLButtonElement | null>(null);
  // The area below is inert while the question is open, so the focus has to move into the question
  // for keyboard users.
  useEffect(() => main?.focus(), [main]);
  return (
    <div
      role="alertdialog"
      aria-label={t('dashboard.mods.modSearchDialog.manualDownloadTitle')}
      className="absolute -inset-x-5 inset-y-0 z-10 grid animate-appear place-items-center bg-card/95 p-6 backdrop-blur-sm"
    >
      <div className="max-w-md text-center">
        <h3 className="text-base font-semibold">{t('dashboard.mods.modSearchDialog.manualDownloadTitle')}</h3>
        <p className="mt-1 text-muted">
          {t('dashboard.mods.modSearchDialog.manualDownloadDesc', {
            modName: name,
            folder: t(
              content === 'plugins'
                ? 'dashboard.mods.modSearchDialog.folderPlugins'
                : 'dashboard.mods.modSearchDialog.folderMods',
            ),
          })}
        </p>
        <div className="mt-4 flex justify-center gap-2">
          <Button variant="quiet" onClick={() => onAnswer(false)}>
            {t('dashboard.mods.modSearchDialog.cancel')}
          </Button>
          <Button ref={setMain} variant="main" onClick={() => onAnswer(true)}>
            {t('dashboard.mods.modSearchDialog.openBrowser')}
          </Button>
        </div>
      </div>
    </div>
  );
}
