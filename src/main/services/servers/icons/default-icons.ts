import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { application } from '../../../application';
import { type IconVariant, VALID_VARIANTS } from '../../app/seasonal-icon';
import { toIconFile } from './icon-picture';

interface DefaultIcon {
  /** As it comes with the application. */
  readonly source: Buffer;
  readonly icon: Buffer;
}

const made = new Map<IconVariant, DefaultIcon>();

async function defaultIcon(variant: IconVariant): Promise<DefaultIcon> {
  const known = made.get(variant);
  if (known) return known;
  const source = await readFile(join(application.resourcesDir, 'icons', `${variant}.png`));
  const icon = { source, icon: toIconFile(source) };
  made.set(variant, icon);
  return icon;
}

/** The icon of a server whose user has chosen none, in a season. */
export const get64x64PngForVariant = async (variant: IconVariant): Promise<Buffer> =>
  (await defaultIcon(variant)).icon;

/** Whether an icon is one of ours, of any season. */
export async function isDefaultIcon(icon: Buffer): Promise<boolean> {
  const ours = await Promise.all(VALID_VARIANTS.map(defaultIcon));
  return ours.some((ofSeason) => icon.equals(ofSeason.icon) || icon.equals(ofSeason.source));
}
