import { copyFile, mkdir, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';

/** What makes the stand-in game differ from one that does as it is told, at once. */
export interface GameManners {
  /** Speaks and behaves as this version does, such as "1.8.8" or "paper-1.21.4". */
  readonly version?: string;
  /** How long it takes until it is ready for players. */
  readonly startMs?: number;
  /** How long it saves after "stop", telling of its progress. */
  readonly saveMs?: number;
  /** Asks this before it starts and waits for a line on its console. */
  readonly asks?: string;
  /** Ends at once with this on its error output. */
  readonly crash?: string;
  /** What does not move it to end: "stop" alone, or signals too. */
  readonly ignores?: 'stop' | 'everything';
}

export interface InstalledGame extends GameManners {
  readonly edition?: 'java' | 'bedrock';
  /** The file that a Java server is started by: one of the jars, or a script with the Java below it. */
  readonly start?: 'server.jar' | 'fabric-server-launch.jar' | 'quilt-server-launch.jar' | 'start.sh';
  /** What `start.sh` does, where RUN stands for the command that runs the game. */
  readonly script?: string;
  /** Over the port, which is any free one unless it stands here. */
  readonly properties?: Readonly<Record<string, string | number | boolean>>;
}

/** Runs wherever a `server.jar` does. Tests and tools, which may be built to any place, run in the project's folder. */
export const GAME_JAR = resolve('sandbox/game/game.jar');

const escaped = (value: unknown) =>
  String(value).replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('\r', '\\r');

const propertiesText = (values: object) =>
  Object.entries(values)
    .map(([name, value]) => `${name}=${escaped(value)}\n`)
    .join('');

/** Makes a server folder that the control service can start, with the stand-in in place of the game. */
export async function installGame(folder: string, game: InstalledGame = {}): Promise<void> {
  const { edition = 'java', start = 'server.jar', script, properties, ...manners } = game;
  await mkdir(join(folder, 'libraries'), { recursive: true });
  const put = (name: string, text: string, mode?: number) => writeFile(join(folder, name), text, { mode });
  await put('stand-in.properties', propertiesText(manners));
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
