import { services } from '#node/services';
import type { CfProjectType } from '../catalogues';

/** The sections of the site in its URLs. */
const SECTIONS: Readonly<Record<CfProjectType, string>> = {
  mod: 'mc-mods',
  bukkit_plugin: 'bukkit-plugins',
  modpack: 'modpacks',
};

interface DownloadPage {
  readonly fileId: number;
  readonly type: CfProjectType;
  readonly slug?: string;
  /** The project URL from the catalogue, which may be in another section, such as resource packs. */
  readonly projectUrl?: string | null;
}

/** The hosts of the site and its files, without "www" to include all subdomains. */
const hosts = (): readonly URL[] =>
  [services().curseForgeSite, ...services().curseForgeFiles.hosts].map((address) => new URL(address));

export const cfHosts = (): readonly string[] => hosts().map(({ hostname }) => hostname.replace(/^www\./, ''));

/** Whether the host of an address belongs to CurseForge. */
export function isCfAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return hosts().some(
    (own) => own.protocol === protocol && `.${hostname}`.endsWith(`.${own.hostname.replace(/^www\./, '')}`),
  );
}

/** The download page of a file. */
export function downloadPageOf({ fileId, type, slug, projectUrl }: DownloadPage): string {
  if (projectUrl && isCfAddress(projectUrl)) return `${projectUrl.replace(/\/+$/, '')}/download/${fileId}`;
  const section = `${services().curseForgeSite}/minecraft/${SECTIONS[type]}`;
  return slug
    ? `${section}/${encodeURIComponent(slug)}/download/${fileId}`
    : `${section}/download/${fileId}/file`;
}
