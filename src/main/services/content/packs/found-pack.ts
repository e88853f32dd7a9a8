import { askForCurseForgeFile } from '#node/curseforge-access';
import { FailureError } from '#node/failure';
import type { ChosenPack, PackInCatalogue } from '#shared/types/contract/content/packs';
import { curseForgeCatalogue, modrinthCatalogue } from '../catalogues';
import { readPackIndex } from './modrinth-pack';
import { readRemoteEntry } from './remote-entry';
import { readManifest } from './server-pack';

type FoundPack = Omit<ChosenPack, 'name'> & { readonly fileName: string };

async function analyzeOnModrinth(versionId: string): Promise<FoundPack> {
  const { url, fileName } = (await modrinthCatalogue.file(versionId)) ?? {};
  if (!url || !fileName) throw new FailureError('packWithoutIndex');
  const index = await readRemoteEntry(url, 'modrinth.index.json');
  if (index === undefined) throw new FailureError('packWithoutIndex');
  return { ...readPackIndex(index), path: url, fileName };
}

/** Expects the modpack file for players, because server files often have no manifest. */
async function analyzeOnCurseForge(fileId: string): Promise<FoundPack> {
  const { url, fileName } = (await curseForgeCatalogue.file(fileId)) ?? {};
  if (!url || !fileName) throw new FailureError('packWithoutIndex'); // the window then keeps the catalogue's data
  const manifest = await askForCurseForgeFile(Number(fileId), url, (address, headers) =>
    readRemoteEntry(address, 'manifest.json', headers),
  );
  return { duplicateDir: false, ...(manifest && readManifest(manifest)), path: url, fileName };
}

/** Reads the details of a modpack in a catalogue without downloading the whole file. */
export const analyzeFoundPack = ({ source, versionId }: PackInCatalogue): Promise<FoundPack> =>
  source === 'modrinth' ? analyzeOnModrinth(versionId) : analyzeOnCurseForge(versionId);
