/*
 * Supplies the default icon for a server type and season, and recognises such icons by comparing
 * their bytes. Drawn icons are encoded on first use and then kept, so a comparison with all types
 * and seasons draws each one only once. The pictures from the resources folder are read only when
 * no drawn icon matches.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { encodePng } from '#node/png';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import type { ServerType } from '#shared/types/server-record';
import { application } from '../../../application';
import { type IconVariant, VALID_VARIANTS } from '../../app/seasonal-icon';
import { drawDefaultIcon } from './default-icon-drawing';
import { toIconFile } from './icon-picture';

const KINDS = Object.keys(SERVER_KINDS) as ServerType[];

/**
 * The key joins both parts, such as "paper xmas". Callers receive the kept buffer itself and must
 * not change its bytes.
 */
const iconCache = new Map<string, Buffer>();

export function defaultIconOf(serverType: ServerType | undefined, variant: IconVariant): Buffer {
  // A missing or unknown type gets the icon of vanilla.
  const kind = KINDS.find((candidate) => candidate === serverType) ?? 'vanilla';
  const name = `${kind} ${variant}`;
  const icon = iconCache.get(name) ?? encodePng(drawDefaultIcon(kind, variant));
  iconCache.set(name, icon);
  return icon;
}

/** The default icons of earlier versions: the application's icon in two sizes. */
async function readFormerIcons(): Promise<readonly Buffer[]> {
  const pictures = await Promise.all(
    VALID_VARIANTS.map((variant) => readFile(join(application.resourcesDir, 'icons', `${variant}.png`))),
  );
  return pictures.flatMap((picture) => [picture, toIconFile(picture)]);
}
let formerIcons: Promise<readonly Buffer[]> | undefined;

/** Whether an icon is a default icon of any type, season or earlier version. */
export async function isDefaultIcon(icon: Buffer): Promise<boolean> {
  if (VALID_VARIANTS.some((variant) => KINDS.some((kind) => icon.equals(defaultIconOf(kind, variant)))))
    return true;
  // Keeps the promise and not its result, so calls that overlap share one reading of the files.
  formerIcons ??= readFormerIcons();
  return (await formerIcons).some((former) => icon.equals(former));
}
