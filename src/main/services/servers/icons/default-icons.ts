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

const drawn = new Map<string, Buffer>();

/** The icon of a server whose user has chosen none, in a season. */
export function defaultIconOf(serverType: ServerType | undefined, variant: IconVariant): Buffer {
  const kind = KINDS.find((known) => known === serverType) ?? 'vanilla';
  const name = `${kind} ${variant}`;
  const icon = drawn.get(name) ?? encodePng(drawDefaultIcon(kind, variant));
  drawn.set(name, icon);
  return icon;
}

/** Servers of earlier versions have the application's own picture, in one of two sizes. */
async function readFormerIcons(): Promise<readonly Buffer[]> {
  const pictures = await Promise.all(
    VALID_VARIANTS.map((variant) => readFile(join(application.resourcesDir, 'icons', `${variant}.png`))),
  );
  return pictures.flatMap((picture) => [picture, toIconFile(picture)]);
}
let formerIcons: Promise<readonly Buffer[]> | undefined;

/** Whether an icon is one of ours, of any kind and season. */
export async function isDefaultIcon(icon: Buffer): Promise<boolean> {
  if (VALID_VARIANTS.some((variant) => KINDS.some((kind) => icon.equals(defaultIconOf(kind, variant)))))
    return true;
  formerIcons ??= readFormerIcons();
  return (await formerIcons).some((former) => icon.equals(former));
}
