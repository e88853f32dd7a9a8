/*
 * Lays out the wizard step in which a server gets its world, with one tab for a new world and one
 * for an import. The selected tab lives in the world setup store, where `changeTab` also swaps the
 * version and the import flag. The import state comes from one hook call here and is handed to the
 * world list on the left and the warnings on the right.
 */
import { useId } from 'react';
import { editionOf } from '#shared/rules/server-kinds';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useWorldSetupStore } from '../../../../stores/useWorldSetupStore';
import { Card } from '../../../ui/Card';
import { TabPanel, Tabs } from '../../../ui/Tabs';
import { StepHeading } from '../StepHeading';
import { GameVersionChoice } from '../version/GameVersionChoice';
import { JavaChoice } from '../version/JavaChoice';
import { ManualWorldImportCard } from './ManualWorldImportCard';
import { MinecraftWorldSelector } from './MinecraftWorldSelector';
import { NewWorldFields } from './NewWorldFields';
import { changeTab, useWorldImport } from './useWorldImport';
import { WorldImportWarnings } from './WorldImportWarnings';

/** The step for the server's world: a new one, or an imported one. */
export function WorldSetupStep() {
  const { t } = useTranslation('setup');
  const selectedTab = useWorldSetupStore((state) => state.selectedTab);
  const isBedrock = useServerConfigStore(({ config }) => editionOf(config.serverType) === 'bedrock');
  // Ties the tabs in the heading to the panel below, which are not nested in each other.
  const panelId = useId();
  const isImport = selectedTab === 'import';
  // Called for both tabs, so the worlds found and the last problem outlive a switch to the other
  // tab. The flag only prevents the search while the list is hidden; each return to the import tab
  // searches again.
  const worldImport = useWorldImport(isImport);

  // Only an empty list leads to the manual card, and a failed search also ends as an empty list.
  // While loading, `worlds` is undefined and the selector is shown.
  return (
    <>
      <StepHeading
        title={t('setup.world.title')}
        subtitle={t(isBedrock ? 'setup.world.subtitleBedrock' : 'setup.world.subtitle')}
        end={
          <Tabs
            panelId={panelId}
            label={t('setup.world.title')}
            tabs={[
              { id: 'create', label: t('setup.world.createNew') },
              { id: 'import', label: t('setup.world.importExisting') },
            ]}
            value={selectedTab}
            onValueChange={changeTab}
          />
        }
      />
      <TabPanel
        id={panelId}
        value={selectedTab}
        className="grid items-start gap-x-6 gap-y-4 min-[860px]:grid-cols-[minmax(0,1fr)_340px]"
      >
        {isImport ? (
          // A constant height, whatever the search for worlds finds. In a low window it still shows the last button.
          <Card className="flex h-89 min-w-0 flex-col shadow-none [@media(height<42rem)]:h-60">
            {worldImport.worlds?.length === 0 ? (
              <ManualWorldImportCard browse={worldImport.browse} />
            ) : (
              <MinecraftWorldSelector {...worldImport} />
            )}
          </Card>
        ) : (
          <div className="flex min-w-0 flex-col gap-4">
            <GameVersionChoice />
            <NewWorldFields />
          </div>
        )}
        <div className="flex min-w-0 flex-col gap-3">
          {isImport && <WorldImportWarnings problem={worldImport.problem} />}
          {isImport && <GameVersionChoice />}
          <JavaChoice />
        </div>
      </TabPanel>
    </>
  );
}
