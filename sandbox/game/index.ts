import { copyFile, mkdir, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';

/** Settings that make the stand-in game slow or faulty. */
export interface GameOptions {
  /** The imitated version, such as "1.8.8" or "paper-1.21.4". */
  readonly version?: string;
  /** The time until players can join. */
  readonly startMs?: number;
  /** The duration of the save after "stop", with progress messages. */
  readonly saveMs?: number;
  /** A question that the game asks before it starts. It waits for a line on its console. */
  readonly asks?: string;
  /** Ends the game at once with this text on its error output. */
  readonly crash?: string;
  /** Requests to end that the game ignores: "stop" alone, or also signals. */
  readonly ignores?: 'stop' | 'everything';
}

export interface InstalledGame extends GameOptions {
  readonly edition?: 'java' | 'bedrock';
  /** The file that starts a Java server: one of the jars, or a script that runs Java. */
  readonly start?: 'server.jar' | 'fabric-server-launch.jar' | 'quilt-server-launch.jar' | 'start.sh';
  /** The text of `start.sh`. RUN stands for the command that runs the game. */
  readonly script?: string;
  /** Added to the port, which is a free one by default. */
  readonly properties?: Readonly<Record<string, string | number | boolean>>;
}

/** Relative to the project folder, because tests and tools are built elsewhere but run there. */
export const GAME_JAR = resolve('sandbox/game/game.jar');

const escaped = (value: unknown) =>
  String(value).replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('\r', '\\r');

const propertiesText = (values: object) =>
  Object.entries(values)
    .map(([name, value]) => `${name}=${escaped(value)}\n`)
    .join('');

/** Creates a server folder with the stand-in game, ready for the control service. */
export async function installGame(folder: string, game: InstalledGame = {}): Promise<void> {
  const { edition = 'java', start = 'server.jar', script, properties, ...behaviour } = game;
  await mkdir(join(folder, 'libraries'), { recursive: true });
  const put = (name: string, text: string, mode?: number) => writeFile(join(folder, name), text, { mode });
  await put('stand-in.properties', propertiesText(behaviour));
  await put('server.properties', propertiesText({ 'server-port': 0, ...properties }));
  if (edition === 'bedrock') {
    await copyFile(GAME_JAR, join(folder, 'libraries', 'game.jar'));
    await put('bedrock_server', '#!/bin/sh\nexec java -cp libraries/game.jar Game bedrock\n', 0o755);
  } else if (start === 'start.sh') {
    await copyFile(GAME_JAR, join(folder, 'libraries', 'game.jar'));
    const lines = script ?? 'RUN\necho "The script has ended"\n';
    const commands = lines.replaceAll('RUN', 'java -jar libraries/game.jar nogui');
    if (process.platform === 'win32') await put('run.bat', commands);
    else await put(start, `#!/bin/sh\n${commands}`);
  } else {
    await copyFile(GAME_JAR, join(folder, start));
  }
}
