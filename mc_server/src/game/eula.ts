import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';

const EULA = `#By changing the setting below to TRUE you are indicating your agreement to our EULA (https://aka.ms/MinecraftEULA).
#Generated for Minecraft Server
eula=true
`;

/** Accepts the game's licence, without which the server ends right after its start. */
export const writeEulaFile = (serverDir: string): Promise<void> =>
  replaceFile(join(serverDir, 'eula.txt'), EULA);
