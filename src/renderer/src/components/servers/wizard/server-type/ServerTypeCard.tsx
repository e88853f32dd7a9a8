/*
 * Draws one card of the server type radio group, with a picture, a description, a performance bar
 * and the supported content. It holds no state: the parent says whether the card is selected or
 * refused, and a click is reported back through `onSelect`. The type is the key to the scene, the
 * translated texts and the content kind. A refused card stays visible and gives the reason in its
 * tooltip.
 */
import { Check, X } from 'lucide-react';
import type { WizardServerType } from '#shared/types/wizard-config';
import { cx } from '../../../../lib/cx';
import { useTranslation } from '../../../../locales/useTranslation';
import { BlockPicture } from '../../../ui/pictures/BlockPicture';
import { SCENE_SIZE, SCENES } from './scenes';
import { contentKindOf, PERFORMANCE_LABELS } from './server-types';

interface Props {
  readonly type: WizardServerType;
  /**
   * A position in `PERFORMANCE_LABELS`, counted from 1. It decides both the word and the bar: with
   * 3, the segments at indexes 0, 1 and 2 are filled and the last two stay pale.
   */
  readonly performance: number;
  /**
   * Also controls the tab order: an unselected card is skipped by Tab and is reached with the
   * arrow keys, which the parent handles.
   */
  readonly isSelected: boolean;
  /** Why the type cannot be chosen. */
  readonly refusal?: string;
  /**
   * Not called while there is a `refusal`.
   */
  readonly onSelect: () => void;
}

export function ServerTypeCard({ type, performance, isSelected, refusal, onSelect }: Props) {
  const { t } = useTranslation('setup');
  // A single kind and not a list, so at most one of the two lines at the bottom gets a tick. If it
  // is neither 'plugins' nor 'mods', both get a cross.
  const content = contentKindOf(type);
  // The rating starts at 1 and the array at 0: a rating of 5 reads index 4, 'Excellent'. The prop
  // accepts any number, so one outside the range gets the word 'Good'.
  const level = PERFORMANCE_LABELS[performance - 1] ?? 'Good';
  // Cards beside the selected one are dimmed as a whole, where muted text would be unreadable.
  const mutedText = isSelected && 'text-muted';
  // A refused card is marked with `aria-disabled` and not with `disabled`, so the button still
  // fires clicks. The handler therefore has to check `refusal` itself.
  return (
    // biome-ignore lint/a11y/useSemanticElements: a radio input cannot contain the card's content.
    <button
      type="button"
      role="radio"
      aria-checked={isSelected}
      aria-disabled={refusal ? true : undefined}
      tabIndex={isSelected ? 0 : -1}
      title={refusal}
      onClick={() => !refusal && onSelect()}
      className={cx(
        'flex w-72.5 shrink-0 flex-col overflow-hidden rounded-xl border bg-card text-left shadow-card transition-[scale,opacity] duration-180',
        isSelected
          ? 'scale-104 border-transparent ring-2 ring-accent'
          : 'scale-94 opacity-65 hover:opacity-80',
        refusal && 'cursor-not-allowed grayscale',
      )}
    >
      {/* With less space, the picture first loses its sky and then disappears. In a low window there is none. */}
      <span className="@container-size hidden min-h-0 w-full flex-1 [@container_(min-height:470px)]:block">
        <span className="relative hidden size-full overflow-hidden bg-art-sky [@container_(min-height:80px)]:block">
          <BlockPicture {...SCENE_SIZE} blocks={SCENES[type]} className="absolute bottom-0 w-full" />
        </span>
      </span>
      <span className="block w-full shrink-0 p-4 pb-3.5">
        <span className="block text-base font-semibold">{t(`setup.flavor.${type}.name`)}</span>
        <span className={cx('mt-1 block text-xs', mutedText)}>{t(`setup.flavor.${type}.desc`)}</span>
      </span>
      <span className="mt-auto block w-full shrink-0 border-t px-4 py-3 text-xs">
        <span className="flex justify-between gap-2">
          <span className={cx(mutedText)}>{t('setup.flavor.performance')}</span>
          <span className="font-medium">{t(`setup.flavor.performance${level}`)}</span>
        </span>
        <span aria-hidden className="mt-1.5 flex gap-1">
          {PERFORMANCE_LABELS.map((label, index) => (
            <span
              key={label}
              className={cx('h-1 flex-1 rounded-full', index < performance ? 'bg-muted' : 'bg-line-strong')}
            />
          ))}
        </span>
        <span className="mt-3 flex flex-wrap gap-x-4 gap-y-1">
          <Capability
            isThere={content === 'plugins'}
            label={t(content === 'plugins' ? 'setup.flavor.pluginSupport' : 'setup.flavor.noPlugins')}
            className={mutedText || undefined}
          />
          <Capability
            isThere={content === 'mods'}
            label={t(content === 'mods' ? 'setup.flavor.modSupport' : 'setup.flavor.noMods')}
            className={mutedText || undefined}
          />
        </span>
      </span>
    </button>
  );
}

interface CapabilityProps {
  readonly isThere: boolean;
  /**
   * Has to carry the meaning alone, because the icon is hidden from screen readers. The caller
   * passes the "no mods" text together with the cross.
   */
  readonly label: string;
  readonly className?: string;
}

function Capability({ isThere, label, className }: CapabilityProps) {
  const Icon = isThere ? Check : X;
  return (
    <span className={cx('flex items-center gap-1.5', className)}>
      <Icon aria-hidden className="size-3.5" />
      {label}
    </span>
  );
}
