/*
 * Offers one button for a Java server and two for a Bedrock server, whose world can come from a
 * folder or an archive. The single button calls onImport without a source; the pair passes
 * 'folder' or 'archive'. The import itself is up to the parent, which reports its progress through
 * isImporting.
 */
import { editionOf } from '#shared/rules/server-kinds';
import type { ServerType } from '#shared/types/server-record';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button, type ButtonProps } from '../../../ui/Button';
import type { WorldSource } from './useWorldImport';

interface Props {
  readonly serverType: ServerType;
  readonly isImporting: boolean;
  readonly onImport: (source?: WorldSource) => void;
  /** 'change' after a world was imported. */
  readonly variant?: 'initial' | 'change';
}

/** Buttons to import a world from any folder of this computer. */
export function ImportWorldButtons({ serverType, isImporting, onImport, variant = 'initial' }: Props) {
  const { t } = useTranslation('setup');
  // Both Bedrock buttons show the progress, whichever of them started the import.
  const button = (label: string, look: ButtonProps['variant'], source?: WorldSource) => (
    <Button variant={look} loading={isImporting} onClick={() => onImport(source)}>
      {isImporting ? t('setup.world.buttons.importing') : label}
    </Button>
  );
  // Only before the first import does a button get the 'main' look; replacing a world is less
  // prominent.
  const isFirst = variant === 'initial';
  if (editionOf(serverType) !== 'bedrock') {
    const label = t(isFirst ? 'setup.world.buttons.browseFolder' : 'setup.world.buttons.changeWorld');
    return button(label, isFirst ? 'main' : 'plain');
  }
  return (
    <div className="flex gap-2 max-sm:flex-col">
      {button(
        t(isFirst ? 'setup.world.buttons.importFolder' : 'setup.world.buttons.changeFolder'),
        isFirst ? 'main' : 'plain',
        'folder',
      )}
      {button(
        t(isFirst ? 'setup.world.buttons.importMcworld' : 'setup.world.buttons.changeMcworld'),
        'plain',
        'archive',
      )}
    </div>
  );
}
