import { appVersion } from '../../../lib/branding';

export interface ReleaseManifest {
  readonly metadata: {
    readonly version: string;
    /** ISO 8601, read in universal time. */
    readonly releaseDate?: string;
    readonly developers: readonly string[];
    /** The notes open by themselves after an update. */
    readonly showOnFirstLaunch: boolean;
    /** Which parts of the dialog celebrate. */
    readonly animations: {
      readonly confetti: boolean;
      readonly badgePop: boolean;
      readonly staggerCascade: boolean;
    };
  };
  /** In English only. */
  readonly content: {
    readonly title: string;
    readonly highlights: readonly string[];
    readonly markdownChangelog: string;
  };
}

/** What this release brings. Each release writes it anew. */
export const releaseManifest: ReleaseManifest = {
  metadata: {
    version: appVersion,
    releaseDate: '2026-11-19T00:00:00Z',
    developers: [],
    showOnFirstLaunch: true,
    animations: { confetti: true, badgePop: true, staggerCascade: true },
  },
  content: {
    title: 'Play together, from anywhere',
    highlights: [
      'Friends see your running servers and join with one click.',
      'Razez-Eziv keeps a shared world in the cloud, so that anyone of you can host it.',
      'Mods, plugins and modpacks of two catalogues install with everything they need.',
      'Help for the screen you are on is one key away: press F1.',
    ],
    markdownChangelog: `### New

- **Shared worlds:** Link a server to Razez-Eziv, add its members, and take turns as its host.
- **Tunnel regions:** Compare how far away each region is before you choose one.
- **Diagnostics:** Everything that support asks for stands on one page, ready to copy.

### Better

- **Settings:** Changes are saved together, and an amber dot shows what is not saved yet.
- **Connection trouble:** The window says what keeps you from the internet, and what helps.
`,
  },
};
