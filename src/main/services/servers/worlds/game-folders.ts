import { homedir } from 'node:os';
import { join } from 'node:path';

interface Computer {
  readonly platform: NodeJS.Platform;
  readonly home: string;
  readonly env: Readonly<Record<string, string | undefined>>;
}

const thisComputer = (): Computer => ({ platform: process.platform, home: homedir(), env: process.env });

/** The folder for worlds of the Java Edition, also if the game is not installed. */
export function getMinecraftSavesPath({ platform, home, env }: Computer = thisComputer()): string | null {
  switch (platform) {
    case 'win32':
      return join(env.APPDATA || join(home, 'AppData', 'Roaming'), '.minecraft', 'saves');
    case 'darwin':
      return join(home, 'Library', 'Application Support', 'minecraft', 'saves');
    case 'linux':
      return join(home, '.minecraft', 'saves');
    default:
      return null;
  }
}

const BEDROCK_WORLDS =
  'AppData/Local/Packages/Microsoft.MinecraftUWP_8wekyb3d8bbwe/LocalState/games/com.mojang/minecraftWorlds';

/** The folder for worlds of the Bedrock Edition, which exists only on Windows. */
export const getBedrockWorldsPath = ({ platform, home, env }: Computer = thisComputer()): string | null =>
  platform === 'win32' ? join(env.USERPROFILE || home, BEDROCK_WORLDS) : null;
