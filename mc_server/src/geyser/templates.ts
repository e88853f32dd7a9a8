/** The server's texts in the list of Bedrock players. */
export const productMotd = (webDomain: string) => ({
  'primary-motd': 'Created using VezorIvarive',
  'secondary-motd': `Self host your own server today at ${webDomain}`,
});

/**
 * Geyser's configuration in format version 7, with the product's name in the players' server list. `remote` is its
 * last section: how Geyser reaches the Java server. Mods run inside the server and need no such section.
 */
const configText = (webDomain: string, remote: string) => `# --------------------------------
# Geyser Configuration File
#
# Geyser lets players of Minecraft: Bedrock Edition join this Java Edition server.
# What each setting means: https://geysermc.org/wiki/geyser/understanding-the-config/
# --------------------------------

# Where Geyser listens for Bedrock players
bedrock:
  address: 0.0.0.0
  port: 19132
  # Uses the port of the Java server instead of the one above, which only works behind some tunnels
  clone-remote-port: false
  # The network protocol: nethernet, or raknet for games before 2026
  transport: nethernet
  signaling:
    # How games find this server: directly (builtin) or through an outside service (nxs)
    mode: builtin

# How Bedrock players sign in to the Java server
java:
  # "floodgate" lets them join without a Java account, "online" asks for one, "offline" asks nothing
  auth-type: online

# What Bedrock players see in their list of servers
motd:
  ${Object.entries(productMotd(webDomain))
    .map(([key, line]) => `${key}: ${line}`)
    .join('\n  ')}
  # Shows the message of the Java server instead of these two
  passthrough-motd: true
  max-players: 100
  passthrough-player-counts: true

# How the game feels to Bedrock players
gameplay:
  server-name: Geyser
  # Shows the attack cooldown of the Java Edition: crosshair, hotbar or disabled
  cooldown-type: crosshair
  show-coordinates: true
  command-suggestions: true
  emotes-enabled: true
  nether-roof-workaround: false
  # Items and blocks of the files in "custom_mappings" and "packs"
  enable-custom-content: true
  # Players have to accept the resource packs in "packs"
  force-resource-packs: true
  forward-player-ping: false
  xbox-achievements-enabled: false
  max-visible-custom-skulls: 128
  custom-skull-render-distance: 32

# The language for players whose own one is missing; "system" is that of this computer
default-locale: system
log-player-ip-addresses: true
notify-on-new-bedrock-update: true
pending-authentication-timeout: 120
debug-mode: false

# Settings that most servers never need
advanced:
  scoreboard-packet-threshold: 20
  add-team-suggestions: true
  floodgate-key-file: key.pem
  java:
    use-direct-connection: true
    disable-compression: true
  bedrock:
    compression-level: 6
    mtu: 1400
    validate-bedrock-login: true

# The version of this file's format. Do not change it.
config-version: 7

${remote}
`;

/** For Fabric and NeoForge. */
export const moddedGeyserConfig = (webDomain: string): string => configText(webDomain, 'remote: {}');

/**
 * Fills the `remote` section that moddedGeyserConfig leaves empty. The text lands at the left
 * margin of the template, so `remote:` must stay unindented and its keys two spaces deep;
 * otherwise they would join another section. Port 25565 and "online" are only starting values:
 * with server-port=25570 and a Floodgate jar, tunnel.test.ts expects a new file to end up with
 * 25570 and "floodgate". `webDomain` becomes part of an unquoted YAML value in the motd section,
 * so it must not contain a colon followed by a space, or a space followed by a hash sign, which
 * would break the value or cut it off.
 */
export const paperGeyserConfig = (webDomain: string): string =>
  configText(
    webDomain,
    `# The Java server
remote:
  address: auto
  port: 25565
  auth-type: online`,
  );
