/*
 * Renders a centred start page with two one-click templates and a button that opens the wizard for
 * a custom setup. The newest release is fetched once after mounting, and goes both into the first
 * template's subtitle and into its create call. The parent owns the creation: its isPreparing flag
 * reaches both templates, so both look busy whichever was clicked.
 */
import { useEffect, useState } from 'react';
import { cx } from '../../../lib/cx';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { BlockPicture } from '../../ui/pictures/BlockPicture';
import { Landscape } from '../../ui/pictures/Landscape';
import { LONELY_ISLAND } from '../../ui/pictures/scenes';
import { ScrollArea } from '../../ui/ScrollArea';
import { useOpenWizard } from '../wizard/useOpenWizard';
import type { QuickCreate } from './useQuickCreate';

/** Undefined until it is loaded; a creation does not wait for it. */
function useLatestRelease(): string | undefined {
  const [release, setRelease] = useState<string>();
  useEffect(() => {
    // Each run of the effect has its own flag. The cleanup turns it off, so an answer that arrives
    // after unmounting sets no state.
    let isShown = true;
    // A failed request is ignored and the release stays undefined. The first template then shows
    // "Minecraft" without a number, and its click passes undefined as the version.
    host()
      .getMinecraftVersions()
      .then(({ latest }) => isShown && setRelease(latest.release))
      .catch(() => {});
    return () => {
      isShown = false;
    };
  }, []);
  return release;
}

/** The home screen without any server, with templates for the first one. */
export function EmptyServerState({ creation }: { readonly creation: QuickCreate }) {
  const { t } = useTranslation('dashboard');
  const release = useLatestRelease();
  const openWizard = useOpenWizard();
  return (
    <ScrollArea className="h-full">
      <div className="mx-auto flex min-h-[100cqh] w-full max-w-128 flex-col items-center justify-center p-5 text-center">
        <BlockPicture {...LONELY_ISLAND} label={t('ariaImages.quorlFriends')} className="w-80 rounded-xl" />
        <h1 className="mt-7 text-3xl font-semibold">
          {t('localServers.theOceanIs')}
          <span className="text-danger">{t('localServers.lonelyWord')}</span>
        </h1>
        <p className="mt-1 text-base text-balance text-muted">{t('localServers.createFirstServerDesc')}</p>
        <div className="mt-6 grid w-full grid-cols-2 gap-3 text-left">
          <Template
            title={t('localServers.latestVanillaRelease')}
            subtitle={`Minecraft ${release ?? ''}`}
            isMain
            isPreparing={creation.isPreparing}
            onClick={() => creation.create('vanilla', release)}
          />
          <Template
            title={t('localServers.javaBedrockCrossplay')}
            subtitle="Paper · Geyser"
            isPreparing={creation.isPreparing}
            onClick={() => creation.create('crossplay')}
          />
        </div>
        <Button variant="quiet" className="mt-3" onClick={openWizard}>
          {t('localServers.customServerSetup')}
        </Button>
      </div>
    </ScrollArea>
  );
}

interface TemplateProps {
  /**
   * Also the seed of the picture, which therefore depends on the translated text.
   */
  readonly title: string;
  readonly subtitle: string;
  readonly isMain?: boolean;
  /**
   * Only marks the button as busy and dims it. The button keeps its focus and still calls onClick,
   * so handling a repeated click is up to the callback.
   */
  readonly isPreparing: boolean;
  readonly onClick: () => void;
}

/** Creates a server with one click. */
function Template({ title, subtitle, isMain, isPreparing, onClick }: TemplateProps) {
  // With `|| undefined` both ARIA attributes are absent while nothing is being prepared, instead
  // of being written as "false".
  return (
    <button
      type="button"
      aria-busy={isPreparing || undefined}
      aria-disabled={isPreparing || undefined}
      onClick={onClick}
      className={cx(
        'flex flex-col items-start rounded-xl border p-4 transition-colors aria-disabled:opacity-60',
        isMain ? 'border-accent bg-accent-soft hover:bg-accent/22' : 'bg-card hover:bg-raised',
      )}
    >
      <Landscape seed={title} className="size-8 rounded-lg" />
      <span className="mt-3 font-semibold">{title}</span>
      <span className="text-xs text-muted">{subtitle}</span>
    </button>
  );
}
