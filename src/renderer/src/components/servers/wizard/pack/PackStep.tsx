/*
 * Lets the user switch between searching the catalogues for a modpack and choosing a file on this
 * computer. Only the panel of the current tab is rendered, so the state inside the other one is
 * lost on a switch, while the chosen pack itself is kept in the store. A pack from a catalogue
 * goes through changePack, which also removes added mods that do not fit its loader.
 */
import { useId, useState } from 'react';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { ModpackBrowser } from '../../../content/modpacks/ModpackBrowser';
import { TabPanel, Tabs } from '../../../ui/Tabs';
import { StepHeading } from '../StepHeading';
import { useVersionLists } from '../version/useVersionLists';
import { changePack } from './change-pack';
import { choosingCataloguePack } from './choosing-catalogue-pack';
import { OwnPack } from './OwnPack';

/** The step for the modpack: from a catalogue, or from this computer. */
export function PackStep() {
  const { t } = useTranslation('setup');
  const { config } = useServerConfigStore();
  // The configuration decides only the first tab, so that a user who returns to this step with a
  // file sees it again. Later changes of the pack do not move the user to another tab.
  const [tab, setTab] = useState<'browse' | 'upload'>(config.modpackPath ? 'upload' : 'browse');
  const panelId = useId();
  // Until the list arrives, the browser gets no game versions to offer. Unstable versions are
  // filtered out below.
  const { entries = [] } = useVersionLists('vanilla', undefined).games;
  return (
    <>
      <StepHeading
        title={t('setup.modpack.title')}
        subtitle={t('setup.modpack.subtitle')}
        end={
          <Tabs
            label={t('setup.modpack.title')}
            tabs={[
              { id: 'browse', label: t('setup.modpack.tab.browse') },
              { id: 'upload', label: t('setup.modpack.tab.upload') },
            ]}
            value={tab}
            onValueChange={setTab}
            panelId={panelId}
          />
        }
      />
      <TabPanel id={panelId} value={tab} className="-mt-2 -mb-3 flex flex-1 flex-col gap-5">
        {tab === 'browse' ? (
          <ModpackBrowser
            chosenId={config.modpackProjectId}
            gameOptions={entries.flatMap(({ stable, version }) => (stable ? version : []))}
            onChoose={(pack, version) => changePack(choosingCataloguePack(pack, version))}
          />
        ) : (
          <OwnPack />
        )}
      </TabPanel>
    </>
  );
}
