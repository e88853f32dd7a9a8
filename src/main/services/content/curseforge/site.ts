import { services } from '#node/services';
import type { CfProjectType } from '../catalogues';

/** The parts of the site, as its addresses name them. */
const SECTIONS: Readonly<Record<CfProjectType, string>> = {
  mod: 'mc-mods',
  bukkit_plugin: 'bukkit-plugins',
  modpack: 'modpacks',
};

interface DownloadPage {
  readonly fileId: number;
  readonly type: CfProjectType;
  readonly slug?: string;
  /** What the catalogue says about it. It knows sections that we do not, such as that of resource packs. */
  readonly projectUrl?: string | null;
}

/** The site and the hosts of its files, without "www", so that their sub-domains belong to them. */
const hosts = (): readonly URL[] =>
  [services().curseForgeSite, ...services().curseForgeFiles.hosts].map((address) => new URL(address));

export const cfHosts = (): readonly string[] => hosts().map(({ hostname }) => hostname.replace(/^www\./, ''));

/** Whether an address is one of CurseForge's own: its host counts, not what else stands in it. */
export function isCfAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return hosts().some(
    (own) => own.protocol === protocol && `.${hostname}`.endsWith(`.${own.hostname.replace(/^www\./, '')}`),
  );
}

/** The page on which people fetch a file. */
export function downloadPageOf({ fileId, type, slug, projectUrl }: DownloadPage): string {
  if (projectUrl && isCfAddress(projectUrl)) return `${projectUrl.replace(/\/+$/, '')}/download/${fileId}`;
  const section = `${services().curseForgeSite}/minecraft/${SECTIONS[type]}`;
  return slug
    ? `${section}/${encodeURIComponent(slug)}/download/${fileId}`
    : `${section}/download/${fileId}/file`;
}
