import type { PingTargetId } from '../rules/playit-ping';

/**
 * Where the outside services are. A JSON file named by `VEZORIVARIVE_SERVICES` replaces any of these, which is
 * how the sandbox and other installations of the backend are reached. No key stands here: an empty text means
 * that the service is not set up and is not used.
 */
export interface ServiceAddresses {
  /** Any of them answering means that the machine is online. */
  readonly connectivityProbes: readonly string[];
  readonly analytics: { readonly endpoint: string; readonly projectKey: string };
  readonly backend: { readonly url: string; readonly anonymousKey: string };
  /** The game vendor's list of all versions, through which server jars are found. */
  readonly minecraftVersions: string;
  /**
   * Its settings files that close the hole in the log library of old servers. Each address names the SHA-1 of the file
   * before its name.
   */
  readonly log4jSettings: Readonly<Record<'log4j2_17-111.xml' | 'log4j2_112-116.xml', string>>;
  /** Where the game vendor tells the id behind a player's name. */
  readonly minecraftProfiles: string;
  /** Signing in to the game: Microsoft, then Xbox, then the game vendor. */
  readonly microsoft: {
    /** By which Microsoft knows who asks. One of our own needs the approval of the game vendor. */
    readonly applicationId: string;
    readonly signIn: string;
    /** Where the pages for signing in may lead, hosts below these included. */
    readonly hosts: readonly string[];
    readonly xboxUser: string;
    readonly xboxAccess: string;
    readonly minecraft: string;
  };
  /** The download service of Paper, version 3 of its interface. */
  readonly paper: string;
  /** The game vendor's list of links to the current Bedrock servers. */
  readonly bedrockLinks: string;
  /** Who makes the Java runtimes, which are fetched over https alone. */
  readonly javaVendor: {
    readonly api: string;
    /** The public key that signs the releases, and its fingerprint, by which the right one is known. */
    readonly signingKey: string;
    readonly keyFingerprint: string;
    /** What every address has to begin with, those of redirects too. */
    readonly trusted: readonly string[];
  };
  /** What each loader offers for a game version, and where its installers are. */
  readonly fabricMeta: string;
  readonly quiltMeta: string;
  readonly quiltMaven: string;
  readonly forgeMaven: string;
  readonly neoForgeMaven: string;
  readonly modrinth: string;
  /** The download service of Geyser and Floodgate, version 2 of its interface. */
  readonly geyser: string;
  readonly tunnels: {
    /** The interface for agents. */
    readonly api: string;
    /** Where people look after their account and its tunnels. */
    readonly site: string;
    /** Tells how the service is doing. */
    readonly statusPage: string;
    /** Through it the games of Bedrock players find Geyser behind a tunnel. */
    readonly netherNetSignalling: string;
    /** What answers to measure the way to each place of the service. */
    readonly places: Readonly<Partial<Record<PingTargetId, string>>>;
  };
  /** The product's own interface that turns keys of an older kind into today's. */
  readonly productApi: string;
  /** Looks from the internet whether an address leads to a Minecraft server. */
  readonly serverStatus: string;
  /** Finds out how this network looks from outside. */
  readonly stun: string;
  /** Where the router of this network describes itself; empty: the network is asked for it. */
  readonly router: string;
  /** What helps to tell a bad connection from a broken service. */
  readonly network: {
    /** Name servers that answer everybody, the recommended one first with its second address. */
    readonly resolvers: readonly string[];
    readonly otherResolver: string;
    /** A name that they always know. */
    readonly knownName: string;
    readonly gatewayProbe: string;
    /** Tell roughly where an address is; asked only with the user's consent. */
    readonly places: readonly string[];
  };
  /** The product's own mod with items and blocks, by its project on Modrinth. */
  readonly contentModProject: string;
  /** The one with which a player's game finds its way to a friend's computer; empty: the address alone is used. */
  readonly peerModProject: string;
  /** Where the same items and blocks are delivered for Bedrock players. */
  readonly contentDelivery: string;
  /** The product's own web interface, through which CurseForge is asked and hands out its files. */
  readonly webApi: string;
  /** By which the web interface knows this application when a shared world is uploaded. */
  readonly presignKey: string;
  /** The hosts of CurseForge's files. A key of one's own opens them without the web interface. */
  readonly curseForgeFiles: { readonly hosts: readonly string[]; readonly apiKey: string };
  /** Where people read about CurseForge's projects, and fetch what authors give to nobody else. */
  readonly curseForgeSite: string;
  /** Hosts the resource packs that servers offer to their players. */
  readonly resourcePacks: string;
  /** Shows logs that were shared, to everybody who has their address. */
  readonly logReports: string;
  /** By which Discord knows the application, whose pictures it then shows on the player's profile. */
  readonly discordApplicationId: string;
  /** Where new versions of the application lie, with the files that tell of them. */
  readonly updates: {
    readonly feed: string;
    /** The public Ed25519 key of those who make them, in PEM format. With it, nothing is installed that they did not sign. */
    readonly signingKey: string;
  };
  /** The product's own site as texts name it, such as the message of the day of a new server. */
  readonly webDomain: string;
  /** Tells how the product's own services are doing. */
  readonly statusPage: string;
  /** The guides. */
  readonly supportSite: string;
}

/** Those to which the window leads people. No key is among them. */
export type PageAddresses = Pick<ServiceAddresses, 'tunnels' | 'webDomain' | 'statusPage' | 'supportSite'>;

export const DEFAULT_SERVICES: ServiceAddresses = {
  connectivityProbes: [
    'https://www.google.com/generate_204',
    'https://1.1.1.1/cdn-cgi/trace',
    'https://www.cloudflare.com/cdn-cgi/trace',
  ],
  analytics: { endpoint: 'https://us.i.posthog.com', projectKey: '' },
  backend: { url: '', anonymousKey: '' },
  minecraftVersions: 'https://piston-meta.mojang.com/mc/game/version_manifest_v2.json',
  log4jSettings: {
    'log4j2_17-111.xml':
      'https://launcher.mojang.com/v1/objects/4bb89a97a66f350bc9f73b3ca8509632682aea2e/log4j2_17-111.xml',
    'log4j2_112-116.xml':
      'https://launcher.mojang.com/v1/objects/02937d122c86ce73319ef9975b58896fc1b491d1/log4j2_112-116.xml',
  },
  minecraftProfiles: 'https://api.mojang.com',
  microsoft: {
    applicationId: '00000000402b5328',
    signIn: 'https://login.live.com',
    hosts: ['live.com', 'microsoft.com', 'microsoftonline.com'],
    xboxUser: 'https://user.auth.xboxlive.com',
    xboxAccess: 'https://xsts.auth.xboxlive.com',
    minecraft: 'https://api.minecraftservices.com',
  },
  paper: 'https://fill.papermc.io/v3',
  bedrockLinks: 'https://net-secondary.web.minecraft-services.net/api/v1.0/download/links',
  javaVendor: {
    api: 'https://api.adoptium.net',
    signingKey: 'https://packages.adoptium.net/artifactory/api/gpg/key/public',
    keyFingerprint: '3b04d753c9050d9a5d343f39843c48a565f8f04b',
    trusted: [
      'https://api.adoptium.net/',
      'https://packages.adoptium.net/',
      'https://github.com/adoptium/temurin',
      'https://objects.githubusercontent.com/',
      'https://release-assets.githubusercontent.com/',
    ],
  },
  fabricMeta: 'https://meta.fabricmc.net',
  quiltMeta: 'https://meta.quiltmc.org',
  quiltMaven: 'https://maven.quiltmc.org',
  forgeMaven: 'https://maven.minecraftforge.net',
  neoForgeMaven: 'https://maven.neoforged.net',
  modrinth: 'https://api.modrinth.com',
  geyser: 'https://download.geysermc.org/v2',
  tunnels: {
    api: 'https://api.playit.gg',
    site: 'https://playit.gg',
    statusPage: '',
    netherNetSignalling: 'https://nethernet.playit.gg',
    places: {},
  },
  productApi: '',
  serverStatus: 'https://api.mcstatus.io/v2',
  stun: 'stun:stun.l.google.com:19302',
  router: '',
  network: {
    resolvers: ['1.1.1.1', '1.0.0.1'],
    otherResolver: '8.8.8.8',
    knownName: 'google.com',
    gatewayProbe: 'https://1.1.1.1/cdn-cgi/trace',
    places: ['https://ipapi.co/json/', 'https://ipinfo.io/json'],
  },
  contentModProject: '',
  peerModProject: '',
  contentDelivery: '',
  webApi: '',
  presignKey: '',
  curseForgeFiles: {
    hosts: ['https://edge.forgecdn.net', 'https://mediafilez.forgecdn.net'],
    apiKey: '',
  },
  curseForgeSite: 'https://www.curseforge.com',
  resourcePacks: '',
  logReports: '',
  discordApplicationId: '',
  updates: { feed: '', signingKey: '' },
  webDomain: 'vezorivarive.com',
  statusPage: 'https://status.vezorivarive.com',
  supportSite: 'https://support.vezorivarive.com',
};
