import type { PingTargetId } from '../rules/playit-ping';

/**
 * The addresses of outside services. A JSON file named by `VEZORIVARIVE_SERVICES` replaces any of these, for the
 * sandbox and for other installations of the backend. No keys are stored here. An empty text disables the service.
 */
export interface ServiceAddresses {
  /** The computer is online when any of them responds. */
  readonly connectivityProbes: readonly string[];
  readonly analytics: { readonly endpoint: string; readonly projectKey: string };
  readonly backend: { readonly url: string; readonly anonymousKey: string };
  /** The game vendor's list of all versions, which leads to the server jars. */
  readonly minecraftVersions: string;
  /**
   * The vendor's log settings that fix the log4j vulnerability of old servers. Each address contains the file's SHA-1
   * before its name.
   */
  readonly log4jSettings: Readonly<Record<'log4j2_17-111.xml' | 'log4j2_112-116.xml', string>>;
  /** Returns the id of a player's name. */
  readonly minecraftProfiles: string;
  /** Sign-in to the game: Microsoft, then Xbox, then the game vendor. */
  readonly microsoft: {
    /** Identifies this application to Microsoft. An own id needs the game vendor's approval. */
    readonly applicationId: string;
    readonly signIn: string;
    /** Hosts, including subdomains, that the sign-in pages may open. */
    readonly hosts: readonly string[];
    readonly xboxUser: string;
    readonly xboxAccess: string;
    readonly minecraft: string;
  };
  /** The download service of Paper, API version 3. */
  readonly paper: string;
  /** The game vendor's links to the current Bedrock servers. */
  readonly bedrockLinks: string;
  /** The vendor of the Java runtimes, used only over https. */
  readonly javaVendor: {
    readonly api: string;
    /** The public key that signs the releases, and its expected fingerprint. */
    readonly signingKey: string;
    readonly keyFingerprint: string;
    /** Every address, also after a redirect, must begin with one of these. */
    readonly trusted: readonly string[];
  };
  /** The loaders' versions for each game version, and their installers. */
  readonly fabricMeta: string;
  readonly quiltMeta: string;
  readonly quiltMaven: string;
  readonly forgeMaven: string;
  readonly neoForgeMaven: string;
  readonly modrinth: string;
  /** The download service of Geyser and Floodgate, API version 2. */
  readonly geyser: string;
  readonly tunnels: {
    /** The API for agents. */
    readonly api: string;
    /** The website where users manage their account and its tunnels. */
    readonly site: string;
    /** The status page of the service. */
    readonly statusPage: string;
    /** The service through which Bedrock games find Geyser behind a tunnel. */
    readonly netherNetSignalling: string;
    /** Addresses for latency tests by location. */
    readonly places: Readonly<Partial<Record<PingTargetId, string>>>;
  };
  /** The product's API that converts keys of an older kind. */
  readonly productApi: string;
  /** Checks from the internet whether a Minecraft server responds at an address. */
  readonly serverStatus: string;
  /** Returns the public address of this network. */
  readonly stun: string;
  /** The description address of the network's router. When it is empty, the application searches for the router. */
  readonly router: string;
  /** Services that help to distinguish a bad connection from a faulty service. */
  readonly network: {
    /** Public name servers. The first two are the recommended ones. */
    readonly resolvers: readonly string[];
    readonly otherResolver: string;
    /** A name that every name server knows. */
    readonly knownName: string;
    readonly gatewayProbe: string;
    /** Return the approximate location of an address; used only with the user's consent. */
    readonly places: readonly string[];
  };
  /** The Modrinth project of the product's own mod with items and blocks. */
  readonly contentModProject: string;
  /**
   * The Modrinth project of the mod that connects a player's game to a friend's computer. When it is empty, only the
   * address is used.
   */
  readonly peerModProject: string;
  /** The download service of the same items and blocks for Bedrock players. */
  readonly contentDelivery: string;
  /** The product's own web API, which also forwards requests and downloads to CurseForge. */
  readonly webApi: string;
  /** Identifies this application to the web API when a shared world is uploaded. */
  readonly presignKey: string;
  /** The hosts of CurseForge's files. With an own API key they can be used without the product's web API. */
  readonly curseForgeFiles: { readonly hosts: readonly string[]; readonly apiKey: string };
  /** The website with the pages of CurseForge's projects, for files that authors offer only there. */
  readonly curseForgeSite: string;
  /** Hosts the resource packs that servers offer to players. */
  readonly resourcePacks: string;
  /** Shows shared logs to anyone with their address. */
  readonly logReports: string;
  /** Identifies the application to Discord, for its pictures in the player's profile. */
  readonly discordApplicationId: string;
  /** The packages of new versions and their metadata. */
  readonly updates: {
    readonly feed: string;
    /** The public Ed25519 key for updates in PEM format. Without a valid signature, no update is installed. */
    readonly signingKey: string;
  };
  /** The product's website as shown in texts, such as a new server's message of the day. */
  readonly webDomain: string;
  /** The status page of the product's own services. */
  readonly statusPage: string;
  /** The website with the user guides. */
  readonly supportSite: string;
}

/** The addresses that the window opens. They contain no keys. */
export type PageAddresses = Pick<ServiceAddresses, 'tunnels' | 'webDomain' | 'statusPage' | 'supportSite'>;

export const DEFAULT_SERVICES: ServiceAddresses = {
  connectivityProbes: [
    'https://www.google.com/generate_204',
    'https://1.1.1.1/cdn-cgi/trace',
    'https://www.cloudflare.com/cdn-cgi/trace',
    // Some networks and countries block the addresses above.
    'https://piston-meta.mojang.com/mc/game/version_manifest_v2.json',
    'https://api.modrinth.com/',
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
