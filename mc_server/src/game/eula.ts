import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

const EULA = `#By changing the setting below to TRUE you are indicating your agreement to our EULA (https://aka.ms/MinecraftEULA).
#Generated for Minecraft Server
eula=true
`;

/** Accepts the licence for the server in this folder, without which it ends right after its start. */
export const writeEulaFile = (serverDir: string): Promise<void> =>
  writeFile(join(serverDir, 'eula.txt'), EULA);
