import { useEffect, useState } from 'react';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { BlockPicture } from '../../ui/pictures/BlockPicture';
import { LONELY_ISLAND } from '../../ui/pictures/scenes';
import { ScrollArea } from '../../ui/ScrollArea';
import { Spinner } from '../../ui/Spinner';
import { Landscape } from '../shared/Landscape';
import type { QuickCreate } from './useQuickCreate';

/** Nothing while it is not known; a creation does not wait for it. */
function useLatestRelease(): string | undefined {
  const [release, setRelease] = useState<string>();
  useEffect(() => {
    let isShown = true;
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

/** The home of somebody who has no server yet, one press away from the first one. */
export function EmptyServerState({ creation }: { readonly creation: QuickCreate }) {
  const { t } = useTranslation('dashboard');
  const release = useLatestRelease();
  return (
    <ScrollArea className="h-full">
      <div className="mx-auto flex min-h-screen w-full max-w-120 flex-col items-center justify-center p-5 text-center">
        <BlockPicture {...LONELY_ISLAND} label={t('ariaImages.quorlFriends')} className="w-80 rounded-xl" />
        <h1 className="mt-7 text-3xl font-semibold">
          {t('localServers.theOceanIs')}
          <span className="text-danger">{t('localServers.lonelyWord')}</span>
        </h1>
        <p className="mt-1 text-base text-balance text-muted">{t('localServers.createFirstServerDesc')}</p>
        <button
          type="button"
          aria-busy={creation.isPreparing || undefined}
          aria-disabled={creation.isPreparing || undefined}
          onClick={() => creation.createVanilla(release)}
          className="mt-6 flex w-72 items-center gap-3 rounded-xl border border-accent bg-accent-soft p-4 text-left transition-colors hover:bg-accent/22"
        >
          <Landscape seed="vanilla" className="size-11 rounded-lg" />
          <span className="min-w-0 flex-1">
            <span className="block font-semibold">{t('localServers.latestVanillaRelease')}</span>
            <span className="block text-xs text-muted">Minecraft {release}</span>
          </span>
          {creation.isPreparing && <Spinner className="text-accent" />}
        </button>
      </div>
    </ScrollArea>
  );
}
