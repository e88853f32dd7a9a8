/*
 * Builds the function that prepares a new server for each of four loaders from one shared
 * sequence, so that the loaders differ only in their identifier and texts. A run needs a game
 * version, then goes through the world folder, the basic files, the loader's installer and the
 * required mods. Each step is awaited before the next, and a rejection ends the run there. The
 * request and the abort signal are handed through, and progress is reported through onStage.
 */
import { type Stage, stageOf } from '#shared/texts/stages';
import { config } from '../configuration';
import { type Preparation, writeBasicFiles } from '../new-server';
import { prepareWorldFolder } from '../worlds';
import { installRequestedLoader } from './install-loader';
import { syncPrepareRequiredMods } from './required-mods';

/** Texts for the player. */
interface Texts {
  readonly withoutVersion: string;
  readonly stage: Stage;
  readonly failure: string;
  readonly done?: Stage;
}

const prepareLoader =
  (loader: string, texts: Texts): Preparation =>
  async (request, onStage, signal) => {
    const { serverDir } = config();
    // Checked before any step touches the server folder, so a request without a version leaves
    // nothing behind.
    if (!request.minecraftVersion) throw new Error(texts.withoutVersion);
    await prepareWorldFolder(serverDir, loader, request, onStage, signal);
    await writeBasicFiles(serverDir, request);
    onStage(texts.stage);
    const installed = await installRequestedLoader(loader, request, onStage, signal);
    // The installer reports failure as a value. Throwing here keeps the mod sync from running
    // without a loader.
    if (!installed.success) {
      throw new Error(`${texts.failure}: ${installed.message}`, { cause: installed.cause });
    }
    await syncPrepareRequiredMods(request, onStage, signal);
    if (texts.done) onStage(texts.done);
  };

/**
 * Without a done text, no stage follows the mod sync.
 */
export const prepareFabric = prepareLoader('fabric', {
  withoutVersion: 'Missing required Fabric minecraftVersion',
  stage: stageOf('installingLoaderServer', { loader: 'Fabric' }),
  failure: 'Fabric installation failed',
});

export const prepareForge = prepareLoader('forge', {
  withoutVersion: 'Missing required Forge parameter: minecraftVersion',
  stage: stageOf('installingLoader', { loader: 'Forge' }),
  failure: 'Forge installer failed',
  done: stageOf('loaderPrepared', { loader: 'Forge' }),
});

export const prepareNeoForge = prepareLoader('neoforge', {
  withoutVersion: 'Missing required NeoForge parameter: minecraftVersion',
  stage: stageOf('installingLoader', { loader: 'NeoForge' }),
  failure: 'NeoForge installer failed',
  done: stageOf('loaderPrepared', { loader: 'NeoForge' }),
});

export const prepareQuilt = prepareLoader('quilt', {
  withoutVersion: 'Missing required Quilt minecraftVersion',
  stage: stageOf('installingLoaderServer', { loader: 'Quilt' }),
  failure: 'Quilt installer failed',
  done: stageOf('loaderPrepared', { loader: 'Quilt' }),
});
