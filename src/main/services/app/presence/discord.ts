import { randomUUID } from 'node:crypto';
import { createConnection, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Activity } from './activity';

/** A connection to the Discord program on this computer. */
export interface Discord {
  /** Shows an activity on the player's profile. Without an argument, removes it. */
  show(activity: Activity | undefined): void;
  /** Removes the activity and disconnects. */
  close(): Promise<void>;
}

const CONNECT_MS = 10_000;
const MAX_CLIENTS = 10;
const HEAD_BYTES = 8;
const MAX_MESSAGE_BYTES = 1024 * 1024;
const KIND = { handshake: 0, frame: 1, close: 2, ping: 3, pong: 4 } as const;

interface Message {
  readonly kind: number;
  readonly text: string;
}

/** A message is preceded by its kind and its length. */
function pack(kind: number, text: string): Buffer {
  const head = Buffer.alloc(HEAD_BYTES);
  head.writeUInt32LE(kind, 0);
  head.writeUInt32LE(Buffer.byteLength(text), 4);
  return Buffer.concat([head, Buffer.from(text)]);
}

/** Returns a function that joins received data into complete messages. */
function createMessageReader(onMessage: (message: Message) => void): (piece: Buffer) => void {
  let waiting: Buffer = Buffer.alloc(0);
  return (piece) => {
    waiting = Buffer.concat([waiting, piece]);
    while (waiting.length >= HEAD_BYTES) {
      const end = HEAD_BYTES + waiting.readUInt32LE(4);
      if (end > MAX_MESSAGE_BYTES) throw new Error('Invalid message from Discord');
      if (waiting.length < end) return;
      const message = { kind: waiting.readUInt32LE(0), text: waiting.toString('utf8', HEAD_BYTES, end) };
      waiting = waiting.subarray(end);
      onMessage(message);
    }
  };
}

/** The paths of Discord's sockets. A Flatpak or Snap of Discord uses its own folder. */
function socketPaths(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): readonly string[] {
  const folder = env.XDG_RUNTIME_DIR || tmpdir();
  const folders =
    platform === 'win32'
      ? ['\\\\?\\pipe']
      : [folder, join(folder, 'app', 'com.discordapp.Discord'), join(folder, 'snap.discord')];
  return folders.flatMap((place) =>
    Array.from({ length: MAX_CLIENTS }, (_, index) =>
      platform === 'win32' ? `${place}\\discord-ipc-${index}` : join(place, `discord-ipc-${index}`),
    ),
  );
}

const connect = (path: string): Promise<Socket | undefined> =>
  new Promise((resolve) => {
    const socket = createConnection(path);
    socket.once('connect', () => resolve(socket));
    socket.once('error', () => resolve(undefined));
  });

/**
 * Resolves when Discord has accepted the application. `onDisconnect` is called with the reason when the connection
 * ends.
 */
function connectApplication(
  socket: Socket,
  applicationId: string,
  onDisconnect: (why: Error) => void,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const end = (why: Error) => {
      socket.destroy();
      reject(why);
      onDisconnect(why);
    };
    const onMessage = ({ kind, text }: Message) => {
      if (kind === KIND.ping) socket.write(pack(KIND.pong, text));
      if (kind === KIND.close) end(new Error(`Discord closes the connection: ${text}`));
      if (kind === KIND.frame && JSON.parse(text)?.evt === 'READY') resolve();
    };
    const read = createMessageReader(onMessage);
    socket.on('data', (piece: Buffer) => {
      try {
        read(piece);
      } catch (error) {
        end(error as Error);
      }
    });
    socket.on('error', end);
    socket.on('close', () => end(new Error('The connection to Discord was closed')));
    socket.write(pack(KIND.handshake, JSON.stringify({ v: 1, client_id: applicationId })));
  });
}

/**
 * Connects to Discord. Undefined when Discord is not running. Throws when it refuses the application or
 * does not answer.
 */
export async function openDiscord(
  applicationId: string,
  lost: (why: Error) => void,
): Promise<Discord | undefined> {
  let socket: Socket | undefined;
  for (const path of socketPaths(process.platform, process.env)) {
    socket = await connect(path);
    if (socket) break;
  }
  if (!socket) return undefined;
  const connected = socket;
  let isOpen = false;
  const timer = setTimeout(() => connected.destroy(new Error('Discord does not answer')), CONNECT_MS);
  try {
    await connectApplication(connected, applicationId, (why) => {
      if (isOpen) lost(why);
      isOpen = false;
    });
    isOpen = true;
  } finally {
    clearTimeout(timer);
  }

  const show = (activity?: Activity) => {
    const args = { pid: process.pid, activity };
    const request = { cmd: 'SET_ACTIVITY', args, nonce: randomUUID() };
    if (isOpen) connected.write(pack(KIND.frame, JSON.stringify(request)));
  };
  return {
    show,
    close: () =>
      new Promise((resolve) => {
        if (!isOpen) return resolve();
        show();
        isOpen = false;
        connected.end(() => {
          connected.destroy();
          resolve();
        });
      }),
  };
}
