import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { readGameText, replaceGameText } from '#node/game-text';
import { replaceFile } from '#node/safe-file';
import { withProperties } from '#shared/rules/server-properties';
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import { config } from '../configuration';
import { parsePropertiesText, recordFileWrite } from '../files';
import { logWarn } from '../log';
import { voiceChatSettings } from './template';

const USUAL_PORT = TUNNEL_KINDS['mc-simple-voice-chat'].usualPort;

/** The folder of the plugin, and that of the mod. */
const TOP_FOLDERS = ['plugins', 'config'] as const;

const pathIn = (folder: string) => `${folder}/voicechat/voicechat-server.properties`;
const inServer = (path: string) => join(config().serverDir, path);

/** Returns undefined when the file does not exist. */
async function read(path: string): Promise<string | undefined> {
  try {
    return await readGameText(inServer(path));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

async function isInstalled(): Promise<boolean> {
  const folders = ['plugins', 'mods'].map((folder) => readdir(inServer(folder)).catch(() => []));
  return (await Promise.all(folders)).flat().some((name) => /voice-?chat.*\.jar$/i.test(name));
}

/** The port of the voice chat, and the address that it tells players. */
export async function readVoiceChatPlace(): Promise<{ readonly port?: number; readonly voiceHost?: string }> {
  if (!(await isInstalled())) return {};
  const texts = await Promise.all(TOP_FOLDERS.map((folder) => read(pathIn(folder))));
  const candidate = texts.find((candidate) => candidate !== undefined);
  const settings = parsePropertiesText(candidate ?? '');
  const port = Number(settings.get('port') ?? USUAL_PORT);
  return { port: port > 0 ? port : undefined, voiceHost: settings.get('voice_host') || undefined };
}

const lineBreakOf = (text: string) => (text.includes('\r\n') ? '\r\n' : '\n');

/** The existing settings files, or else the ones that this server's voice chat will look for. */
function filesToWrite(): readonly string[] {
  const present = TOP_FOLDERS.map(pathIn).filter((path) => existsSync(inServer(path)));
  if (present.length > 0) return present;
  const folders = TOP_FOLDERS.filter((folder) => existsSync(inServer(folder)));
  return (folders.length > 0 ? folders : TOP_FOLDERS).map(pathIn);
}

/** Stores the address that we have set, so that it can be removed together with its tunnel. */
const note = () => inServer('vezorivarive/voice-chat.json');

async function readSetHost(): Promise<unknown> {
  try {
    return JSON.parse(await readFile(note(), 'utf8')).voiceHost;
  } catch {
    return undefined;
  }
}

/**
 * Sets the port, and the address at which players reach the voice chat. Null removes the address that we have set.
 * All other settings stay. Returns the path of the first settings file.
 */
export async function writeVoiceChatSettings(port: number, voiceHost?: string | null): Promise<string> {
  const formerHost = voiceHost === null ? await readSetHost() : undefined;
  const paths = filesToWrite();
  for (const path of paths) {
    const text = await read(path);
    if (text === undefined && !voiceHost && port === USUAL_PORT) continue; // the voice chat writes the same defaults itself
    const isOurs = Boolean(formerHost) && parsePropertiesText(text ?? '').get('voice_host') === formerHost;
    const written = text?.trimEnd();
    const changed = written
      ? withProperties(written, {
          port,
          ...(voiceHost && { bind_address: '*', voice_host: voiceHost }),
          ...(isOurs && { voice_host: '' }),
        })
      : voiceChatSettings(port, voiceHost ?? '');
    if (changed === written) continue;
    await replaceGameText(inServer(path), changed.trimEnd() + lineBreakOf(changed));
    await recordFileWrite({ relPath: path });
  }
  if (voiceHost) {
    await replaceFile(note(), JSON.stringify({ voiceHost })).catch((error) =>
      logWarn('[Voice chat] The record of the address cannot be written:', error),
    );
  }
  return inServer(paths[0] ?? '');
}
