/*
 * Shows what stands in the way of importing the chosen world or deserves attention before it. A
 * failed import arrives as a prop, while the other alerts read the configuration and the world
 * setup store themselves and render nothing when their condition does not hold. Several can
 * therefore be visible at once.
 */
import { useEffect, useRef } from 'react';
import { compareGameVersions } from '#shared/rules/game-versions';
import { failureText } from '../../../../lib/failure-text';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useWorldSetupStore } from '../../../../stores/useWorldSetupStore';
import { Notice } from '../../../ui/Notice';
import type { ImportProblem } from './useWorldImport';

/** Problems and notes about the chosen world. */
export const WorldImportWarnings = ({ problem }: { readonly problem: ImportProblem | undefined }) => (
  <>
    {problem && <ImportFailure {...problem} />}
    <WorldVersionMismatchAlert />
    <PartsElsewhereAlert />
    <ModrinthWorldImportAlert />
  </>
);

/** In a small window the message is below the visible part, so it scrolls into view. */
function ImportFailure({ title, reason }: ImportProblem) {
  const { t } = useTranslation('setup');
  const place = useRef<HTMLDivElement>(null);
  // Runs once per mount. `importFrom` clears the problem before each attempt, so a second failure
  // mounts this component anew and scrolls again.
  useEffect(() => {
    // With `nearest`, nothing moves if the message is already fully in view.
    place.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  return (
    <div ref={place} className="scroll-mb-10">
      <Notice tone="error" title={t(title)}>
        {failureText(reason) || t('setup.world.importFailedDesc')}
      </Notice>
    </div>
  );
}

function WorldVersionMismatchAlert() {
  const { t } = useTranslation('setup');
  const { selectedMinecraftVersion, importedWorld, isModpack } = useServerConfigStore(
    (state) => state.config,
  );
  const importedVersion = useWorldSetupStore((state) => state.importedWorldVersion);
  // Without both versions there is nothing to compare, for example when the world's version could
  // not be determined.
  if (!importedWorld || !importedVersion || !selectedMinecraftVersion) return null;
  const versions = { selectedVersion: selectedMinecraftVersion, importedVersion };
  // An older game deletes everything in a world that it does not know.
  if (compareGameVersions(importedVersion, selectedMinecraftVersion) > 0) {
    // This check comes before the one for modpacks, so a modpack gets the error too: a world from
    // 1.21.4 with 1.20.1 selected ends here.
    return (
      <Notice tone="error" title={t('setup.world.newerWorldAlert.title')}>
        {t('setup.world.newerWorldAlert.description', versions)}
      </Notice>
    );
  }
  // What remains is an older world or an equal version. A world from 1.20.1 with 1.21.4 selected
  // gets the warning, unless a modpack dictates the version.
  if (isModpack || importedVersion === selectedMinecraftVersion) return null;
  return (
    <Notice tone="warning" title={t('setup.world.versionMismatchAlert.title')}>
      <p>{t('setup.world.versionMismatchAlert.description', versions)}</p>
      <p className="text-muted">{t('setup.world.versionMismatchAlert.snapshotNote')}</p>
    </Notice>
  );
}

/**
 * Links out of a downloaded world are not followed: they could copy any of the user's folders into the
 * server.
 */
function PartsElsewhereAlert() {
  const { t } = useTranslation('setup');
  const { importedWorld, worldName = '' } = useServerConfigStore((state) => state.config);
  const parts = useWorldSetupStore((state) => state.partsElsewhere);
  // The list stays in the store when the tab changes, so the flag decides whether it still
  // concerns this server.
  if (!importedWorld || parts.length === 0) return null;
  return (
    <Notice tone="warning" title={t('setup.world.partsElsewhereAlert.title')}>
      {t('setup.world.partsElsewhereAlert.description', { world: worldName, parts: parts.join(', ') })}
    </Notice>
  );
}

function ModrinthWorldImportAlert() {
  const { t } = useTranslation('setup');
  const { isModrinth, modpackName } = useServerConfigStore((state) => state.config);
  if (!isModrinth) return null;
  return (
    <Notice tone="warning" title={t('setup.world.modrinthAlert.title')}>
      {t('setup.world.modrinthAlert.description', { modpackTitle: modpackName ?? '' })}
    </Notice>
  );
}
