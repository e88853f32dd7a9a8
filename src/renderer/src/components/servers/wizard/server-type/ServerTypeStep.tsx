/*
 * Shows the server types as a row of cards that slides until the selected one is in the middle,
 * with arrows and dots below. Clicks on cards, dots and arrows and the arrow keys all end in
 * `select`, which writes to the wizard configuration. The selection is derived from that
 * configuration on the next render, and the position of the row and the focus follow from it.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { runsOn } from '#shared/rules/server-kinds';
import { choosingServerType, wizardServerTypeOf } from '#shared/rules/wizard-config';
import type { WizardServerType } from '#shared/types/wizard-config';
import { useStableCallback } from '../../../../hooks/useStableCallback';
import { cx } from '../../../../lib/cx';
import { isScreenCovered } from '../../../../lib/open-layer';
import { isMacPlatform } from '../../../../lib/platform';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { IconButton } from '../../../ui/IconButton';
import { StepHeading } from '../StepHeading';
import { ServerTypeCard } from './ServerTypeCard';
import { adjacentType, SERVER_TYPES } from './server-types';

/**
 * In pixels, and it must match the width class in `ServerTypeCard`: `w-72.5` is 72.5 × 4 = 290 at
 * the default font size. If only one of them changes, the selected card is off centre, and more so
 * with each further card.
 */
const CARD_WIDTH = 290;
/**
 * Serves both as the gap of the row and in its offset, so the two cannot drift apart.
 */
const CARD_GAP = 20;

/** The accessible names of the dots below the cards. */
const SELECT_TEXTS = {
  paper: 'setup.flavor.selectPaper',
  vanilla: 'setup.flavor.selectVanilla',
  modpack: 'setup.flavor.selectModpack',
  fabric: 'setup.flavor.selectFabric',
  neoforge: 'setup.flavor.selectNeoForge',
  forge: 'setup.flavor.selectForge',
  quilt: 'setup.flavor.selectQuilt',
  bedrock: 'setup.flavor.selectBedrock',
} as const;

/** The page only knows whether the system is macOS. */
const runsHere = (type: WizardServerType): boolean => !isMacPlatform() || runsOn(type, 'darwin');

/** The step for the kind of server. Moving to a card selects it. */
export function ServerTypeStep() {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  const selected = wizardServerTypeOf(config);
  // `findIndex` returns -1 for a type without a card. The lower bound makes that the first card,
  // where the row would otherwise slide too far.
  const index = Math.max(
    0,
    SERVER_TYPES.findIndex(({ id }) => id === selected),
  );
  const cards = useRef<HTMLDivElement>(null);

  const select = (type: WizardServerType) => {
    // Choosing the current type again changes nothing, so the changes from `choosingServerType`
    // are not applied twice. The platform is checked here because the dots are only marked with
    // `aria-disabled` and still fire clicks.
    if (type !== selected && runsHere(type)) updateConfig(choosingServerType(type));
  };
  // Goes round at both ends and skips types that cannot run here. If Bedrock is refused, a step
  // back from 'paper' passes over it and selects 'quilt'.
  const step = (distance: 1 | -1) => select(adjacentType(selected, distance, runsHere));

  const onKeyDown = useStableCallback((event: KeyboardEvent) => {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return;
    // Arrow keys with a modifier belong to shortcuts, such as Alt+Left for going back. While
    // something covers the screen, the cards behind it must not move.
    if (event.ctrlKey || event.metaKey || event.altKey || isScreenCovered()) return;
    event.preventDefault();
    step(event.key === 'ArrowRight' ? 1 : -1);
  });
  // Listens on the window, so the arrow keys work wherever the focus is in this step. Without the
  // cleanup, they would go on changing the server type after the user has moved to another step.
  useEffect(() => {
    addEventListener('keydown', onKeyDown);
    return () => removeEventListener('keydown', onKeyDown);
  }, [onKeyDown]);

  // The selected card gets the focus, as in any radio group.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs after each selection.
  useEffect(() => {
    // The focus follows only if it is already on a card. After a click on an arrow button it stays
    // there, so the button can be pressed again, and opening the step does not take the focus.
    if (!cards.current?.contains(document.activeElement)) return;
    // The transform already brings the card to the middle, so the browser must not scroll to it as
    // well.
    cards.current.querySelector<HTMLElement>('[aria-checked="true"]')?.focus({ preventScroll: true });
  }, [selected]);

  // The row starts at the middle of the panel and moves left by the cards before the selected one
  // plus half a card. For index 2, that is 2 × (290 + 20) + 145 = 765 pixels, which centres the
  // third card.
  return (
    <>
      <StepHeading title={t('setup.flavor.title')} subtitle={t('setup.flavor.subtitle')} />
      {/*
        The padding leaves space for the focus ring and the larger selected card; the panel clips the rest. Neighbours
        that do not fit fade out, so that their text does not end within a word.
      */}
      <div className="-mx-6 flex min-h-0 flex-1 items-center overflow-clip py-2.5 @max-[900px]:mask-x-from-75%">
        <div
          ref={cards}
          role="radiogroup"
          aria-label={t('setup.flavor.title')}
          className="relative left-1/2 flex max-h-84 transition-transform duration-180 ease-out [@container_(min-height:470px)]:self-stretch"
          style={{
            gap: CARD_GAP,
            transform: `translateX(${-(index * (CARD_WIDTH + CARD_GAP) + CARD_WIDTH / 2)}px)`,
          }}
        >
          {SERVER_TYPES.map(({ id, performance }) => (
            <ServerTypeCard
              key={id}
              type={id}
              performance={performance}
              isSelected={id === selected}
              refusal={runsHere(id) ? undefined : t('setup.flavor.bedrockUnsupported')}
              onSelect={() => select(id)}
            />
          ))}
        </div>
      </div>
      <div className="flex items-center justify-center gap-4">
        <IconButton label={t('setup.flavor.prev')} onClick={() => step(-1)}>
          <ChevronLeft />
        </IconButton>
        <div className="flex items-center">
          {SERVER_TYPES.map(({ id }) => (
            <button
              key={id}
              type="button"
              tabIndex={-1}
              aria-label={t(SELECT_TEXTS[id])}
              aria-disabled={!runsHere(id) || undefined}
              onClick={() => select(id)}
              className="group px-1 py-2"
            >
              <span
                className={cx(
                  'block h-2 rounded-full transition-[width,background-color]',
                  id === selected ? 'w-6 bg-accent' : 'w-2 bg-faint group-hover:bg-muted',
                )}
              />
            </button>
          ))}
        </div>
        <IconButton label={t('setup.flavor.next')} onClick={() => step(1)}>
          <ChevronRight />
        </IconButton>
      </div>
    </>
  );
}
