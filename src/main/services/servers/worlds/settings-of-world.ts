import { join } from 'node:path';
import { currentValueOf } from '#shared/rules/game-settings';
import { editionOf } from '#shared/rules/server-kinds';
import { worldOfServer } from './java-world';
import { readBedrockLevel, readJavaLevel } from './level-data';

/** The settings that a world contains and its server takes from `server.properties` instead, in the words of that file. */
interface SettingsOfWorld {
  readonly gamemode?: string;
  readonly difficulty?: string;
  readonly isHardcore?: boolean;
}

const wordOf = (key: string, value: number | string | undefined): string | undefined =>
  value === undefined ? undefined : currentValueOf(key, String(value));

/** Empty for a server without a readable world. */
export async function settingsOfWorldIn(server: string, serverType?: string): Promise<SettingsOfWorld> {
  try {
    const level =
      editionOf(serverType) === 'bedrock'
        ? {
            isHardcore: false,
            ...(await readBedrockLevel(await worldOfServer(server, join(server, 'worlds')))),
          }
        : await readJavaLevel(await worldOfServer(server));
    const { gameType, difficulty, isHardcore } = level;
    return {
      gamemode: wordOf('gamemode', gameType),
      difficulty: wordOf('difficulty', difficulty),
      isHardcore,
    };
  } catch {
    return {};
  }
}
