/*
 * Chooses the help guides that suit the screen the user is on. The path selects a group of guide
 * names by its prefix, and on the dashboard the tab can narrow the choice further. Each name is
 * then looked up in one table that holds its page and icon, so the lists contain nothing but
 * names, in the order in which they are returned.
 */
import {
  Archive,
  BookOpen,
  Cable,
  Coffee,
  Download,
  Globe,
  Link,
  type LucideIcon,
  Mic,
  Router,
  ScrollText,
  Settings2,
  Smartphone,
  UserPlus,
  WifiOff,
  Wrench,
} from 'lucide-react';
import { ROUTES } from '../../../lib/routes';

/** The text key, the page on the support site and the icon of each guide. */
const GUIDES = {
  linkingPlayit: ['/networking/link-playit/', Link],
  transferringTunnels: ['/networking/transfer-tunnel/', Cable],
  // The page's address is misspelt.
  portForwarding: ['/networking/port-fowarding/', Router],
  notReachable: ['/troubleshooting/not-reachable/', WifiOff],
  installingPlugins: ['/server-setup/installing-plugins/', Download],
  geyserCrossplay: ['/server-setup/mods/geyser/', Smartphone],
  simpleVoiceChat: ['/server-setup/mods/simple-voice-chat/', Mic],
  backups: ['/server-setup/backups/', Archive],
  readingLogs: ['/troubleshooting/reading-the-logs/', ScrollText],
  serverSettings: ['/server-setup/server-settings/', Settings2],
  howQuorlWorks: ['/getting-started/how-it-works/', BookOpen],
  javaVersions: ['/server-setup/java-versions/', Coffee],
  playitProvisioning: ['/networking/link-playit/', Link],
  whatIsQuorl: ['/getting-started/what-is-vezorivarive/', Globe],
  inviteFriends: ['/server-setup/invite-friends/', UserPlus],
  fixingConnectivity: ['/troubleshooting/updating-dns/', Wrench],
} as const satisfies Readonly<Record<string, readonly [path: string, icon: LucideIcon]>>;

/**
 * Derived from the table, so a list that names a guide without an entry does not compile.
 */
type GuideName = keyof typeof GUIDES;

/**
 * Tabs without an entry here, such as 'console', get the general dashboard list from namesFor.
 */
const GUIDES_BY_TAB: Readonly<Record<string, readonly GuideName[]>> = {
  tunnels: ['linkingPlayit', 'transferringTunnels', 'portForwarding', 'notReachable'],
  mods: ['installingPlugins', 'geyserCrossplay', 'simpleVoiceChat', 'backups'],
};

function namesFor(path: string, tab: string | null): readonly GuideName[] {
  // Prefixes are compared, so pages below a route get the same guides as the route itself.
  if (path.startsWith(ROUTES.dashboard)) {
    // No tab is handled like an unknown one: the lookup finds nothing and the general list,
    // starting with readingLogs, is used.
    return GUIDES_BY_TAB[tab ?? ''] ?? ['readingLogs', 'serverSettings', 'portForwarding', 'backups'];
  }
  if (path.startsWith(ROUTES.setup) || path.startsWith(ROUTES.serverStartup)) {
    return ['howQuorlWorks', 'javaVersions', 'playitProvisioning'];
  }
  return ['whatIsQuorl', 'inviteFriends', 'fixingConnectivity'];
}

/** The guides for a screen, and on a dashboard for its tab. */
export const guidesFor = (path: string, tab: string | null) =>
  namesFor(path, tab).map((name) => ({ name, page: GUIDES[name][0], icon: GUIDES[name][1] }));
