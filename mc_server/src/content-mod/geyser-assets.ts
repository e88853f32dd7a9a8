import { readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { download } from '#node/download';
import { HttpError } from '#node/http';
import { replaceFile } from '#node/safe-file';
import { services } from '#node/services';
import { config } from '../configuration';
import { recordFileWrite } from '../files';
import { FLAVOURS, type GeyserFlavour } from '../geyser';

/** Files in Geyser's folder by their keys in the state file. The download service uses the same file names. */
const ASSETS = {
  pack: 'packs/vezorivariveitems-bedrock.zip',
  mappings: 'custom_mappings/vezorivariveitems-geyser-mappings.json',
  blockMappings: 'custom_mappings/vezorivariveitems-geyser-block-mappings.json',
} as const;

/** Validators from the last answer, which let the service report "not modified". */
interface AssetRef {
  readonly etag?: string;
  readonly lastModified?: string;
}

type GeyserAssetsState = { readonly v: 1 } & Partial<Record<keyof typeof ASSETS, AssetRef>>;

const STATE = '.quorl-geyser-assets.json';

async function readState(folder: string): Promise<GeyserAssetsState> {
  try {
    const state = JSON.parse(await readFile(join(folder, STATE), 'utf8')) as GeyserAssetsState | null;
    if (state?.v === 1) return state;
  } catch {} // without a readable state, all files are downloaded again
  return { v: 1 };
}

const hasContent = async (file: string) => ((await stat(file).catch(() => undefined))?.size ?? 0) > 0;

/** Downloads a file unless the version in `ref` is still the newest. */
async function fetchIfChanged(
  url: string,
  destination: string,
  ref: AssetRef,
): Promise<{ readonly changed: boolean; readonly ref: AssetRef }> {
  const headers = {
    ...(ref.etag && { 'if-none-match': ref.etag }),
    ...(ref.lastModified && { 'if-modified-since': ref.lastModified }),
  };
  try {
    const answer = await download(url, destination, {
      headers,
      onProgress({ received }) {
        if (received === 0) throw new Error(`GET ${url} returned empty body`);
      },
    });
    const text = (name: string) => [answer[name]].flat()[0];
    return { changed: true, ref: { etag: text('etag'), lastModified: text('last-modified') } };
  } catch (error) {
    if (!(error instanceof HttpError)) throw error;
    if (error.status === 304) return { changed: false, ref };
    throw new Error(`GET ${url} -> ${error.status}`, { cause: error });
  }
}

/** Installs or removes the resource pack and the mappings that show the content mod's items to Bedrock players. */
export async function syncGeyserAssets(flavour: GeyserFlavour, isEnabled: boolean): Promise<void> {
  const { dataFolder } = FLAVOURS[flavour];
  const folder = join(config().serverDir, dataFolder);
  if (!isEnabled) {
    for (const name of [...Object.values(ASSETS), STATE]) await rm(join(folder, name), { force: true });
    return;
  }
  const { contentDelivery } = services();
  if (!contentDelivery) return;
  let state = await readState(folder);
  for (const [member, path] of Object.entries(ASSETS) as [keyof typeof ASSETS, string][]) {
    const file = join(folder, path);
    const recorded = (await hasContent(file)) ? (state[member] ?? {}) : {};
    const { changed, ref } = await fetchIfChanged(`${contentDelivery}/${path.split('/')[1]}`, file, recorded);
    if (!changed) continue;
    await recordFileWrite({ relPath: `${dataFolder}/${path}` });
    state = { ...state, [member]: ref };
    await replaceFile(join(folder, STATE), JSON.stringify(state, null, 2));
    await recordFileWrite({ relPath: `${dataFolder}/${STATE}` });
  }
}
