/*
 * Lets the user choose a version of one modpack and reads the modpack itself before passing the
 * version on. The loaded versions are narrowed by a local copy of the filters, and the chosen
 * version is derived from what remains, not stored. Confirming starts a read that may outlast the
 * user's interest, so picking another version, changing a filter or closing the dialog gives it
 * up. Only a read that is still awaited may call onChoose or show its failure.
 */
import { useMemo, useRef, useState } from 'react';
import { modLoadersAmong } from '#shared/rules/catalogue-records';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import type { ContentProject } from '#shared/types/content';
import { failureText } from '../../../lib/failure-text';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';
import { Spinner } from '../../ui/Spinner';
import { DetailsDialog } from '../shared/DetailsDialog';
import type { ProjectDetails } from '../shared/project-details';
import { VersionChoice } from '../shared/VersionChoice';
import { FitFilters } from './FitFilters';
import { type Fit, proposedVersion, versionsFor } from './pack-choice';
import { type PackVersion, readPackVersion } from './pack-versions';
import { usePackDetails } from './usePackDetails';

interface Props {
  readonly found: ProjectDetails;
  /** The filters of the search, used to propose a matching version. */
  readonly fit: Fit;
  readonly open: boolean;
  readonly onClose: () => void;
  /**
   * Receives the version returned by readPackVersion, whose game version and loader may differ
   * from those in the list.
   */
  readonly onChoose: (pack: ContentProject, version: PackVersion) => void;
}

/** The details of a modpack, with the choice of its version. */
export function PackDetails({ found, fit, open, onClose, onChoose }: Props) {
  const { t } = useTranslation('setup');
  const { details, versions, retry } = usePackDetails(found);
  // Later changes of the fit prop have no effect here. ModpackBrowser includes the fit in the key,
  // so different filters create a new dialog.
  const [chosenFit, setChosenFit] = useState(fit);
  // Undefined until the user picks a version. The id is kept even if the filters hide that
  // version, so it is chosen again once they allow it.
  const [picked, setPicked] = useState<string>();
  const all = versions.value;
  const fitting = useMemo(() => versionsFor(all ?? [], chosenFit), [all, chosenFit]);
  // If the chosen version no longer matches the filters, another one is proposed.
  const chosen = fitting.find(({ versionId }) => versionId === picked) ?? proposedVersion(fitting);
  // The project from the search fills the dialog until the details have loaded.
  const project = details.value?.project ?? found.project;

  // Many versions share a game version, so the Set removes repeats: ['1.20.1'] and ['1.21.1',
  // '1.20.1'] give two options. They come from all versions, not the fitting ones, or a filter
  // would remove its own alternatives.
  const gameOptions = useMemo(
    () => [...new Set((all ?? []).flatMap(({ gameVersions }) => gameVersions))].sort(compareNewestFirst),
    [all],
  );
  const loaderOptions = modLoadersAmong((all ?? []).flatMap(({ loaders }) => loaders));

  // Only the modpack itself contains its requirements. The result is dropped if the user closes the dialog
  // meanwhile.
  const [refusal, setRefusal] = useState<{ readonly versionId: string; readonly problem: unknown }>();
  const [reading, setReading] = useState<string>();
  // A ref, because confirm must see the current value after its await; a state variable would
  // still have the value from the render in which confirm was created.
  const awaited = useRef<string>(undefined);
  // The id of the version marks the read. If version A is being read and the user picks B, giveUp
  // clears the mark, and the answer for A is neither passed on nor shown as a failure.
  const confirm = async (wantedVersion: PackVersion) => {
    const { versionId } = wantedVersion;
    const isAwaited = () => awaited.current === versionId;
    awaited.current = versionId;
    setReading(versionId);
    setRefusal(undefined);
    try {
      const read = await readPackVersion(project.source, wantedVersion);
      if (isAwaited()) onChoose(project, read);
    } catch (problem) {
      if (isAwaited()) setRefusal({ versionId, problem });
    } finally {
      // Clears the loading state only if it still belongs to this read. If B has been confirmed
      // meanwhile, the end of A must not stop the loading state of B.
      setReading((current) => (current === versionId ? undefined : current));
    }
  };
  const giveUp = () => {
    awaited.current = undefined;
    setReading(undefined);
  };
  const close = () => {
    giveUp();
    onClose();
  };

  // The choice needs at least one loaded version; otherwise a failure, a warning or a spinner
  // takes its place. A single version needs no filters, unless it does not match them: then they
  // must stay within reach, or the user could not loosen them.
  const version =
    all && all.length > 0 ? (
      <VersionChoice
        files={fitting}
        value={chosen?.versionId}
        onValueChange={(versionId) => {
          giveUp();
          setPicked(versionId);
        }}
        gameVersion={chosenFit.gameVersions[0]}
        showsLoaders
        hidesUnstable
        filters={
          (all.length > 1 || fitting.length === 0) && (
            <div className="flex flex-wrap gap-2">
              <FitFilters
                {...chosenFit}
                gameOptions={gameOptions}
                loaderOptions={loaderOptions}
                onChange={(change) => {
                  // A filter can replace the chosen version with another one, so a read for the
                  // old one must not be confirmed.
                  giveUp();
                  setChosenFit({ ...chosenFit, ...change });
                }}
              />
            </div>
          )
        }
      />
    ) : (
      <section>
        <h3 className="mb-2 text-xs text-muted">{t('setup.modpackDetails.version')}</h3>
        {versions.problem !== undefined ? (
          <Notice tone="error" title={t('setup.modpack.loadDetailsFailed')}>
            {failureText(versions.problem)}
          </Notice>
        ) : all ? (
          <Notice tone="warning" title={t('setup.modpackDetails.noServerPacks')} />
        ) : (
          <p className="flex h-10 items-center gap-2 rounded-lg border border-line-strong bg-raised px-3 text-muted">
            <Spinner />
            {t('setup.modpackDetails.loadingServerPacks')}
          </p>
        )}
      </section>
    );

  // A refusal is shown only while its version is the chosen one, so it disappears when another is
  // picked and returns with the first.
  return (
    <DetailsDialog
      open={open}
      onOpenChange={(isOpen) => !isOpen && close()}
      project={project}
      details={details.value}
      problem={details.problem}
      onRetry={retry}
      version={
        <>
          {version}
          {refusal && refusal.versionId === chosen?.versionId && (
            <Notice tone="error" title={t('setup.modpack.loadDetailsFailed')} className="mt-3">
              {failureText(refusal.problem)}
            </Notice>
          )}
        </>
      }
      wide
      footer={
        <>
          <Button variant="quiet" onClick={close}>
            {t('setup.modpackDetails.cancel')}
          </Button>
          {versions.problem === undefined ? (
            <Button
              variant="main"
              disabled={!chosen}
              loading={reading !== undefined}
              onClick={() => chosen && void confirm(chosen)}
            >
              {t('setup.modpackDetails.confirmSelection')}
            </Button>
          ) : (
            <Button variant="main" onClick={retry}>
              {t('errorPanel.tryAgain')}
            </Button>
          )}
        </>
      }
    />
  );
}
