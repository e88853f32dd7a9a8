/*
 * Lets the user put together the mods or plugins of the planned server. Chosen content is read
 * from the config store, while content still being added comes from the store of running
 * additions; both end up in one grid. Files from the picker and dropped files take the same path
 * through addFiles, and the search dialog works on the same owner object. Removing goes through
 * the owner for catalogue content and straight to the config for the user's own files.
 */
import { FileUp, Plus, Upload } from 'lucide-react';
import { useState } from 'react';
import { cx } from '../../../../lib/cx';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { InstalledModCard } from '../../../content/search/InstalledModCard';
import { JarPicker } from '../../../content/search/JarPicker';
import { useFileDrop } from '../../../content/search/jar-files';
import { ModSearchDialog } from '../../../content/search/ModSearchDialog';
import { Button } from '../../../ui/Button';
import { StepHeading } from '../StepHeading';
import { RunningAdditionsNotice } from './RunningAdditionsNotice';
import { useRunningAdditions } from './running-additions';
import { useWizardContent } from './useWizardContent';

/**
 * Looked up by the kind of content that the owner reports. The keys stay literal types, so a new
 * kind needs a complete set of texts here.
 */
const TEXTS = {
  mods: {
    title: 'setup.modlike.title.mods',
    subtitle: 'setup.modlike.subtitle.mods',
    add: 'setup.modlike.add.mods',
    empty: 'setup.modlike.empty.mods',
  },
  plugins: {
    title: 'setup.modlike.title.plugins',
    subtitle: 'setup.modlike.subtitle.plugins',
    add: 'setup.modlike.add.plugins',
    empty: 'setup.modlike.empty.plugins',
  },
} as const;

/** The step for mods or plugins: from the catalogues, or the user's own files. */
export function WizardModlikeSelectionStep() {
  const { t } = useTranslation('setup');
  // Adapts the planned server to what the search dialog expects of an owner of content. This step
  // uses it for the kind of content, for adding files and for removing catalogue content.
  const owner = useWizardContent();
  const { content, addFiles } = owner;
  const texts = TEXTS[content];
  const config = useServerConfigStore((state) => state.config);
  // Each list can be absent from the config, and the defaults let the code below treat that like
  // an empty one.
  const { additionalMods = [], curseForgeAdditionalMods = [], customJarFiles = [] } = config;
  // Selects the list alone, so that a change of the open pages or of the waiting state does not by
  // itself render this step again.
  const underWay = useRunningAdditions(({ all }) => all);
  const [isSearching, setIsSearching] = useState(false);
  // Shared by the picker and the drop area. Where the owner offers no addFiles, the files are
  // ignored.
  const takeFiles = (files: readonly File[]) => void addFiles?.(files);
  const { isOver, dropTarget } = useFileDrop(takeFiles);
  // Running additions count as well, so the first download replaces the placeholder before
  // anything has reached the config. With three empty lists and one addition under way, the grid
  // shows one card and the add button changes from 'main' to 'soft'.
  const isEmpty = [additionalMods, curseForgeAdditionalMods, customJarFiles, underWay].every(
    ({ length }) => length === 0,
  );

  // The keys of the cards begin with their origin, because the four lists share one parent and ids
  // from different catalogues could be equal. Own files use their path, as two files in different
  // folders can have the same name. Cards of running additions have no remove action. The overlay
  // shown during a drag ignores the pointer, so that it does not come between the drag and the
  // area below it.
  return (
    <>
      <StepHeading
        title={t(texts.title)}
        subtitle={t(texts.subtitle)}
        end={
          <div className="flex gap-2">
            <JarPicker onFiles={takeFiles}>
              <Button>
                <Upload aria-hidden />
                {t('setup.modlike.uploadJar')}
              </Button>
            </JarPicker>
            <Button variant={isEmpty ? 'main' : 'soft'} onClick={() => setIsSearching(true)}>
              <Plus aria-hidden />
              {t(texts.add)}
            </Button>
          </div>
        }
      />
      <RunningAdditionsNotice />
      <div
        {...dropTarget}
        className={cx(
          'relative flex flex-1 flex-col rounded-xl transition-colors',
          (isEmpty || isOver) && 'border border-dashed',
          isOver ? 'border-accent' : 'border-line-strong',
        )}
      >
        {isEmpty ? (
          <div className="flex flex-1 flex-col items-center justify-center gap-1 p-6 text-center">
            <span className="mb-3 grid size-12 place-items-center rounded-xl bg-raised text-muted">
              <FileUp aria-hidden className="size-6" />
            </span>
            <p className="font-medium">{t(texts.empty)}</p>
            <p className="text-muted">{t('setup.modlike.emptyCardDesc', { addButton: t(texts.add) })}</p>
          </div>
        ) : (
          <ul className="grid grid-cols-2 gap-3 max-[52rem]:grid-cols-1">
            {additionalMods.map((mod) => (
              <li key={`modrinth ${mod.id}`}>
                <InstalledModCard
                  {...mod}
                  iconUrl={mod.icon_url}
                  loaders={mod.loader ? [mod.loader] : []}
                  source="modrinth"
                  onRemove={() => void owner.remove({ source: 'modrinth', projectId: mod.id })}
                />
              </li>
            ))}
            {curseForgeAdditionalMods.map((mod) => (
              <li key={`curseforge ${mod.projectId}`}>
                <InstalledModCard
                  {...mod}
                  name={mod.modName}
                  iconUrl={mod.icon_url}
                  loaders={mod.loader ? [mod.loader] : []}
                  onRemove={() =>
                    void owner.remove({ source: 'curseforge', projectId: String(mod.projectId) })
                  }
                />
              </li>
            ))}
            {customJarFiles.map(({ name, filePath }) => (
              <li key={`own ${filePath}`}>
                <InstalledModCard
                  name={name}
                  fileName={name}
                  source="custom"
                  onRemove={() => removeFile(filePath)}
                />
              </li>
            ))}
            {underWay.map(({ project }) => (
              <li key={`underway ${project.source} ${project.id}`}>
                <InstalledModCard name={project.name} iconUrl={project.iconUrl} installing />
              </li>
            ))}
          </ul>
        )}
        {isOver && (
          <div className="pointer-events-none absolute inset-0 grid place-items-center rounded-[inherit] bg-surface/95 font-medium text-accent">
            <span className="flex items-center gap-2">
              <FileUp aria-hidden className="size-5" />
              {t('setup.modlike.dropJar')}
            </span>
          </div>
        )}
      </div>
      <ModSearchDialog open={isSearching} onOpenChange={setIsSearching} owner={owner} keepsFilters />
    </>
  );
}

function removeFile(filePath: string): void {
  // Read at the time of the click, so that files added since the last render are not lost when the
  // list is written back.
  const { config, updateConfig } = useServerConfigStore.getState();
  // Compares paths, not names, so a file of the same name from another folder stays. A missing
  // list stays undefined.
  updateConfig({ customJarFiles: config.customJarFiles?.filter((file) => file.filePath !== filePath) });
}
