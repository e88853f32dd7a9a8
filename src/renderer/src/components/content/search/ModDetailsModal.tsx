/*
 * Shows one found mod or plugin and lets the user add one of its files or remove the entry that is
 * already added. useProjectFiles delivers the files, and the list can grow while the dialog is
 * open. On each render the chosen file is derived anew from the user's pick, the added version and
 * the best file so far. The same loading state decides whether the version area shows the choice,
 * a spinner or the reason why there is nothing to choose.
 */
import { useState } from 'react';
import { chooseFile } from '#shared/rules/catalogue-records';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { ContentFile } from '#shared/types/content';
import { failureText } from '../../../lib/failure-text';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';
import { Spinner } from '../../ui/Spinner';
import { DetailsDialog } from '../shared/DetailsDialog';
import type { FoundProject } from '../shared/found-project';
import { VersionChoice } from '../shared/VersionChoice';
import { type AddedContent, addedEntryOf, type ContentOwner } from './content-owner';
import { type ProjectFiles, useProjectFiles } from './useProjectFiles';

interface Props {
  readonly owner: ContentOwner;
  readonly found: FoundProject;
  /** The game version that the file must support; empty for any. */
  readonly gameVersion: string;
  /**
   * Disables the remove button and puts the add button into its loading state.
   */
  readonly isBusy: boolean;
  readonly onClose: () => void;
  readonly onAdd: (file: ContentFile) => void;
  readonly onRemove: (content: AddedContent) => void;
}

/**
 * Proposes the newest stable file as soon as the first page contains it, and any other only when all pages
 * are loaded.
 */
function proposeFile(
  { files, isLoading }: ProjectFiles,
  loader: string,
  added: AddedContent | undefined,
): ContentFile | undefined {
  // The version that is already added wins over a newer one, so opening the dialog does not
  // propose a change by itself.
  const own = files.find(({ versionId }) => versionId === added?.versionId);
  if (own) return own;
  const best = chooseFile(files, { loader });
  // If the best file is not a release while pages are still loading, the result is undefined and
  // the add button stays disabled. Once loading ends, the same file is proposed.
  return isLoading && best?.stability !== 'release' ? undefined : best;
}

/** The details of a mod or plugin, with the choice of its version. */
export function ModDetailsModal(props: Props) {
  const { owner, found, gameVersion, isBusy, onClose, onAdd, onRemove } = props;
  const { t } = useTranslation(['setup', 'dashboard']);
  const { project } = found;
  const isPlugin = owner.content === 'plugins';
  // CurseForge does not name the server types that a plugin supports.
  const loader = isPlugin && project.source === 'curseforge' ? undefined : owner.loader;
  const state = useProjectFiles(found, { gameVersion, isExact: !owner.isVersionOpen, loader });
  const added = addedEntryOf(owner.added, project);
  // Stays undefined until the user picks a version, so the proposal can still change as more files
  // arrive.
  const [picked, setPicked] = useState<string>();
  // A pick counts as long as its version is in the list. An added entry from the other catalogue
  // is not passed on, because its version id says nothing about the files listed here. The
  // proposal uses the owner's loader even where the file search above leaves it out.
  const chosen =
    state.files.find(({ versionId }) => versionId === picked) ??
    proposeFile(state, owner.loader, added?.source === project.source ? added : undefined);

  // Files are shown as soon as there are some, even if loading continues or has failed;
  // LoadingNote then explains the state. The spinner and NothingFits are for an empty list only.
  return (
    <DetailsDialog
      open
      onOpenChange={onClose}
      project={project}
      details={found}
      version={
        state.files.length > 0 ? (
          <VersionChoice
            files={state.files}
            value={chosen?.versionId}
            onValueChange={setPicked}
            gameVersion={gameVersion}
            note={<LoadingNote state={state} source={project.source} />}
          />
        ) : state.isLoading ? (
          <p role="status" className="flex h-17 items-center justify-center gap-2 text-muted">
            <Spinner />
            {t('setup.modDetails.loadingVersions')}
          </p>
        ) : (
          <NothingFits gameVersion={gameVersion} loader={loader} problem={state.problem} />
        )
      }
      footer={
        <>
          {added && (
            <Button
              variant="quietDanger"
              className="mr-auto -ml-3"
              disabled={isBusy}
              onClick={() => onRemove(added)}
            >
              <span className="max-w-64 truncate">{t('setup.modlike.remove', { name: project.name })}</span>
            </Button>
          )}
          <Button variant="quiet" onClick={onClose}>
            {t('setup.modDetails.cancel')}
          </Button>
          <Button variant="main" disabled={!chosen} loading={isBusy} onClick={() => chosen && onAdd(chosen)}>
            {t(isPlugin ? 'setup.modDetails.addPlugin' : 'setup.modDetails.addMod')}
          </Button>
        </>
      }
    />
  );
}

function NothingFits({
  gameVersion,
  loader,
  problem,
}: {
  readonly gameVersion: string;
  readonly loader: string | undefined;
  readonly problem: unknown;
}) {
  const { t } = useTranslation('setup');
  // A failed load does not prove that nothing fits, so the error replaces the warning about
  // compatibility.
  if (problem !== undefined) {
    return (
      <Notice tone="error" title={t('setup.modDetails.noVersionsAvailable')}>
        {failureText(problem)}
      </Notice>
    );
  }
  // Falls back to the raw loader name if no server kind is known for it.
  const label = serverKindOf(loader)?.label ?? loader ?? '';
  // The title names only the limits that were in effect. Game version "1.21" without a loader
  // gives the text for the version alone; with a loader, the text names both.
  const title = !gameVersion
    ? loader
      ? t('setup.modDetails.noCompatibleVersionsForLoader', { loader: label })
      : t('setup.modDetails.noCompatibleVersions')
    : loader
      ? t('setup.modDetails.noCompatibleVersionsForMcAndLoader', { mcVersion: gameVersion, loader: label })
      : t('setup.modDetails.noCompatibleVersionsForMc', { mcVersion: gameVersion });
  return <Notice tone="warning" title={title} />;
}

/** The progress of loading the files, or why the list is incomplete. */
function LoadingNote({
  state: { isLoading, loaded, total, problem },
  source,
}: {
  readonly state: ProjectFiles;
  readonly source: FoundProject['project']['source'];
}) {
  const { t } = useTranslation('setup');
  // Checked before the progress, so a problem is shown even while loading goes on. For CurseForge
  // the visible text is a general one, and the actual failure is in the title attribute.
  if (problem !== undefined) {
    return (
      <span title={failureText(problem)} className="truncate text-starting">
        {source === 'curseforge' ? t('setup.modDetails.cfFallbackLatest') : failureText(problem)}
      </span>
    );
  }
  // Before the first count is known there is no progress to report.
  if (!isLoading || loaded === undefined) return null;
  // For CurseForge, 50 loaded files of 120 give the text with both numbers, and without a total
  // only the 50 is named. For Modrinth a total is not used.
  const text =
    source === 'modrinth'
      ? t('setup.modDetails.loadingMoreMrVersions', { loaded })
      : total === undefined
        ? t('setup.modDetails.loadingCfHistoryFiles', { loaded })
        : t('setup.modDetails.loadingCfHistoryWithTotal', { loaded, total });
  return (
    <span role="status" className="flex min-w-0 items-center gap-2">
      <Spinner />
      <span className="truncate">{text}</span>
    </span>
  );
}
