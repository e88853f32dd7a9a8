import { DEFAULT_MOTD_TEMPLATE } from '#shared/rules/motd';

/** Message templates. Their names and descriptions are in the text tables. */
export const MOTD_PRESETS = [
  { name: 'defaultQuorl', motd: DEFAULT_MOTD_TEMPLATE },
  {
    name: 'matrix',
    motd: '§2§k|||§r §a§lTHE MATRIX §2§k|||§r\n§2Wake up, Neo... §aFollow the white rabbit.',
  },
  {
    name: 'cleanWelcome',
    motd: '§a§lWelcome to our Server!§r\n§7Survival • Friendly Community • 24/7',
  },
  {
    name: 'networkStyle',
    motd: '§6§lQUORL NETWORK §e[1.21.x]§r\n§bCustom Features §7• §aFast Performance §7• §dEvents',
  },
  {
    name: 'rainbowHeader',
    motd: '§cR§6a§ei§an§bb§9o§dw §f§lSMP Server§r\n§7Join our adventure today!',
  },
  {
    name: 'magicHighlight',
    motd: '§5§k::§d§l MYSTIC REALMS SMP §5§k::§r\n§fExplore dungeons, quests, and treasures!',
  },
  {
    name: 'minimalistDark',
    motd: '§bA Vanilla Experience§r\n§8» §fNo griefing §8| §fActive discord',
  },
] as const;
