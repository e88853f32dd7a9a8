/*
 * Shows a centred card with one of two states, depending on whether the config holds an imported
 * world. Before the import it gives a hint about the location and the initial buttons; afterwards
 * it shows the path of the world and buttons to change it. The card keeps no state: browse comes
 * from the parent, and its effects show up through the two stores.
 */
import { FolderOpen, Globe } from 'lucide-react';
import { editionOf } from '#shared/rules/server-kinds';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useWorldSetupStore } from '../../../../stores/useWorldSetupStore';
import { ImportWorldButtons } from './ImportWorldButtons';
import type { WorldImport } from './useWorldImport';

/** Shown when the game's own folder contains no worlds. */
export function ManualWorldImportCard({ browse }: Pick<WorldImport, 'browse'>) {
  const { t } = useTranslation('setup');
  const { serverType, importedWorld, worldPath } = useServerConfigStore((state) => state.config);
  const isImporting = useWorldSetupStore((state) => state.isImporting);
  // The icon, title, text and button variant all follow importedWorld, so they change together.
  const Picture = importedWorld ? Globe : FolderOpen;
  // The location depends on the edition. Once a world is imported, its path takes the place of
  // this hint.
  const hint = t(
    editionOf(serverType) === 'bedrock'
      ? 'setup.world.notImportedState.locationBedrock'
      : 'setup.world.notImportedState.locationJava',
  );
  return (
    <div className="flex flex-1 flex-col items-center justify-center gap-4 p-6 text-center">
      <span className="grid size-12 place-items-center rounded-xl bg-raised text-muted">
        <Picture aria-hidden className="size-6" />
      </span>
      <div className="flex max-w-full flex-col gap-1">
        <h2 className="text-base font-semibold">
          {t(importedWorld ? 'setup.world.importedState.title' : 'setup.world.notImportedState.selectWorld')}
        </h2>
        <p className={importedWorld ? 'selectable text-xs break-all text-muted' : 'text-xs text-muted'}>
          {importedWorld ? worldPath : hint}
        </p>
      </div>
      <ImportWorldButtons
        serverType={serverType}
        isImporting={isImporting}
        onImport={(source) => void browse(source)}
        variant={importedWorld ? 'change' : 'initial'}
      />
    </div>
  );
}
