import { config } from '../configuration';
import { type Preparation, writeBasicFiles } from '../new-server';
import { beginServerFolder } from '../worlds';
import { installRequestedLoader } from './install-loader';
import { syncPrepareRequiredMods } from './required-mods';

/** What the player reads. */
interface Texts {
  readonly withoutVersion: string;
  readonly stage: string;
  readonly failure: string;
  readonly done?: string;
}

const prepareLoader =
  (loader: string, texts: Texts): Preparation =>
  async (request, onStage, signal) => {
    const { serverDir } = config();
    if (!request.minecraftVersion) throw new Error(texts.withoutVersion);
    await beginServerFolder(serverDir, loader, request, onStage, signal);
    await writeBasicFiles(serverDir, request);
    onStage(texts.stage);
    const installed = await installRequestedLoader(loader, request, onStage, signal);
    if (!installed.success) throw new Error(`${texts.failure}: ${installed.message}`);
    await syncPrepareRequiredMods(request, onStage, signal);
    if (texts.done) onStage(texts.done);
  };

export const prepareFabric = prepareLoader('fabric', {
  withoutVersion: 'Missing required Fabric minecraftVersion',
  stage: 'Installing Fabric server',
  failure: 'Fabric installation failed',
});

export const prepareForge = prepareLoader('forge', {
  withoutVersion: 'Missing required Forge parameter: minecraftVersion',
  stage: 'Installing Forge',
  failure: 'Forge installer failed',
  done: 'Forge prepare complete',
});

export const prepareNeoForge = prepareLoader('neoforge', {
  withoutVersion: 'Missing required NeoForge parameter: minecraftVersion',
  stage: 'Installing NeoForge',
  failure: 'NeoForge installer failed',
  done: 'NeoForge prepare complete',
});

export const prepareQuilt = prepareLoader('quilt', {
  withoutVersion: 'Missing required Quilt minecraftVersion',
  stage: 'Installing Quilt server',
  failure: 'Quilt installer failed',
  done: 'Quilt prepare complete',
});
