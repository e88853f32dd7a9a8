import type { EventEmitter } from 'node:events';
import type { Duplex } from 'node:stream';
import type { interface as dbusInterface, Message, MessageBus } from 'dbus-next';
import { abortable, abortableSleep, Deadline, isAbort } from '#node/cancellation';

/*
 * The D-Bus connections of the desktop. The library is loaded with the first connection. A bus that is missing or
 * lost only fails the current call.
 */

type Library = typeof import('dbus-next');

const CONNECT_MS = 5000;
const ANSWER_MS = 10_000;
/** The pause before reconnecting to a lost bus. */
const REJOIN_MS = 3000;
const ENDED = 'The connection to D-Bus has ended';

/** Node exposes the exports of a CommonJS module directly, a bundle only under `default`. */
const loadLibrary = async (): Promise<Library> =>
  ((await import('dbus-next')) as unknown as { default: Library }).default;

/** The library's internal connection, the only one that reports its end. */
interface LibraryConnection extends EventEmitter {
  readonly stream: Duplex;
  message: (message: Message) => void;
}

/** The socket path in an address such as "unix:path=/run/user/1000/bus,guid=...". */
function socketIn(address: string | undefined): string | undefined {
  const path = address?.match(/(?:^|;)unix:(?:[^;]*,)?path=([^,;]+)/)?.[1];
  return path && decodeURIComponent(path);
}

/** The default sockets of the user's session bus and the system bus. */
export const sessionBus = (): string | undefined =>
  process.env.DBUS_SESSION_BUS_ADDRESS
    ? socketIn(process.env.DBUS_SESSION_BUS_ADDRESS)
    : process.env.XDG_RUNTIME_DIR && `${process.env.XDG_RUNTIME_DIR}/bus`;

export const systemBus = (): string | undefined =>
  socketIn(process.env.DBUS_SYSTEM_BUS_ADDRESS) ?? '/var/run/dbus/system_bus_socket';

export interface Call {
  /** The bus name of the called program. */
  readonly name: string;
  readonly path: string;
  readonly interface: string;
  readonly member: string;
  readonly signature?: string;
  readonly body?: readonly unknown[];
}

const DBUS = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
} as const;

interface NameOwner {
  owner: string | undefined;
  readonly listeners: Set<(owner: string | undefined) => void>;
}

export class BusConnection {
  readonly #ended = new AbortController();
  readonly #listeners = new Set<(message: Message) => void>();
  readonly #owners = new Map<string, Promise<NameOwner>>();
  readonly #rules = new Map<string, Promise<unknown>>();

  private constructor(
    readonly library: Library,
    private readonly bus: MessageBus,
  ) {
    const connection = (bus as unknown as { _connection: LibraryConnection })._connection;
    const end = () => this.#ended.abort();
    bus.on('error', end);
    connection.on('end', end);
    connection.stream.on('close', end);
    whenAborted(this.ended, () => {
      // Later messages are ignored: for an answer without a caller the library throws an uncaught error.
      connection.message = () => {};
      connection.stream.destroy();
    });
    bus.on('message', (message) => {
      if (message.type !== library.MessageType.SIGNAL) return;
      for (const listener of [...this.#listeners]) listener(message);
    });
  }

  static async open(socket: string | undefined): Promise<BusConnection> {
    if (!socket) throw new Error('This session has no D-Bus');
    const library = await loadLibrary();
    const bus = library.sessionBus({ busAddress: `unix:socket=${socket}` });
    const deadline = new Deadline();
    deadline.setLimit(CONNECT_MS, `D-Bus at ${socket} does not answer`);
    const connected = new Promise<void>((resolve, reject) => {
      bus.on('connect', resolve);
      bus.on('error', reject);
      const refused = (message: Message) => {
        if (message.type !== library.MessageType.ERROR) return;
        reject(new Error(`D-Bus refuses the connection: ${message.body[0]}`));
        // The library would answer a refused greeting with a rejection that cannot be caught and ends the
        // application. Throwing here keeps the message from the library.
        throw new Error('Refused');
      };
      bus.on('message', refused);
      bus.on('connect', () => bus.off('message', refused));
    });
    const connection = new BusConnection(library, bus);
    try {
      await abortable(connected, deadline.signal);
      return connection;
    } catch (error) {
      connection.close();
      throw error;
    } finally {
      deadline.end();
    }
  }

  /** Aborted when the connection has ended for any reason. */
  get ended(): AbortSignal {
    return this.#ended.signal;
  }

  /** This connection's unique name on the bus. */
  get name(): string {
    return (this.bus as unknown as { name: string }).name;
  }

  close(): void {
    this.#ended.abort();
  }

  /** Calls another program. Throws when the program refuses, does not answer within 10 s, or the bus ends. */
  async call({ name, ...call }: Call): Promise<readonly unknown[]> {
    if (this.ended.aborted) throw new Error(ENDED);
    const deadline = new Deadline(this.ended);
    deadline.setLimit(ANSWER_MS, `${name} does not answer`);
    try {
      const message = new this.library.Message({ ...call, destination: name, body: [...(call.body ?? [])] });
      return (await abortable(this.bus.call(message), deadline.signal))?.body ?? [];
    } catch (error) {
      if (isAbort(error)) throw new Error(ENDED);
      throw error;
    } finally {
      deadline.end();
    }
  }

  async getProperty(object: Pick<Call, 'name' | 'path' | 'interface'>, property: string): Promise<unknown> {
    const [answer] = await this.call({
      ...object,
      interface: 'org.freedesktop.DBus.Properties',
      member: 'Get',
      signature: 'ss',
      body: [object.interface, property],
    });
    return (answer as { value?: unknown } | undefined)?.value;
  }

  /** Exports an object to other programs on the bus. */
  offer(path: string, object: dbusInterface.Interface): void {
    this.bus.export(path, object);
  }

  async takeName(name: string): Promise<void> {
    await this.call({ ...DBUS, member: 'RequestName', signature: 'su', body: [name, 0] });
  }

  /** Calls back with the current owner of a name, and after each change. The returned function ends that. */
  async watchOwner(name: string, changed: (owner: string | undefined) => void): Promise<() => void> {
    const nameOwner = await this.#ownerOf(name);
    nameOwner.listeners.add(changed);
    changed(nameOwner.owner);
    return () => nameOwner.listeners.delete(changed);
  }

  /** Calls back with signals of the program that owns the name. The returned function ends that. */
  async onSignal(
    from: Pick<Call, 'name' | 'interface' | 'member'>,
    onSignal: (body: readonly unknown[], path: string) => void,
  ): Promise<() => void> {
    const nameOwner = await this.#ownerOf(from.name);
    const listener = (message: Message) => {
      if (message.interface !== from.interface || message.member !== from.member) return;
      if (message.sender === nameOwner.owner) onSignal(message.body, message.path);
    };
    this.#listeners.add(listener);
    await this.#match(`sender='${from.name}',interface='${from.interface}',member='${from.member}'`);
    return () => this.#listeners.delete(listener);
  }

  #ownerOf(name: string): Promise<NameOwner> {
    const nameOwner = this.#owners.get(name) ?? this.#follow(name);
    this.#owners.set(name, nameOwner);
    return nameOwner;
  }

  async #follow(name: string): Promise<NameOwner> {
    const nameOwner: NameOwner = { owner: undefined, listeners: new Set() };
    this.#listeners.add((message) => {
      if (message.sender !== DBUS.name || message.member !== 'NameOwnerChanged') return;
      const [changedName, , owner] = message.body as string[];
      if (changedName !== name) return;
      nameOwner.owner = owner || undefined;
      for (const changed of [...nameOwner.listeners]) changed(nameOwner.owner);
    });
    await this.#match(`sender='${DBUS.name}',member='NameOwnerChanged',arg0='${name}'`);
    const ask = { ...DBUS, member: 'GetNameOwner', signature: 's', body: [name] };
    const [owner] = await this.call(ask).catch(() => []); // no program owns the name
    nameOwner.owner = owner as string | undefined;
    return nameOwner;
  }

  /** Subscribes to signals on the bus. */
  async #match(rule: string): Promise<void> {
    const asked =
      this.#rules.get(rule) ??
      this.call({ ...DBUS, member: 'AddMatch', signature: 's', body: [`type='signal',${rule}`] });
    this.#rules.set(rule, asked);
    await asked;
  }
}

/** Runs a callback after the current message was handled, so that its errors and duration do not affect the sender. */
export function runLater(run: (() => void) | undefined): void {
  setImmediate(() => {
    try {
      run?.();
    } catch (error) {
      console.error('[Desktop] An event could not be handled:', error);
    }
  });
}

/** Runs a callback when the signal is aborted, or at once if it already is. */
export const whenAborted = (signal: AbortSignal, run: () => void): void => {
  if (signal.aborted) run();
  else signal.addEventListener('abort', run, { once: true });
};

/** A shared connection: opened at the first use, and reopened after it has ended. */
export class SharedBus {
  #connection: Promise<BusConnection> | undefined;

  constructor(private readonly findSocket: () => string | undefined) {}

  get(): Promise<BusConnection> {
    if (this.#connection) return this.#connection;
    const forget = () => {
      this.#connection = undefined;
    };
    this.#connection = BusConnection.open(this.findSocket());
    this.#connection.then((bus) => whenAborted(bus.ended, forget), forget);
    return this.#connection;
  }

  async close(): Promise<void> {
    await this.#connection?.then(
      (bus) => bus.close(),
      () => {},
    );
  }
}

/**
 * Runs `settle` on a bus now, and again after each reconnection, until `signal` is aborted. Throws when the
 * first run fails.
 */
export async function keepOnBus(
  findSocket: () => string | undefined,
  settle: (bus: BusConnection) => Promise<void>,
  signal: AbortSignal,
): Promise<void> {
  const join = async () => {
    const bus = await BusConnection.open(findSocket());
    const leave = () => bus.close();
    whenAborted(signal, leave);
    whenAborted(bus.ended, () => signal.removeEventListener('abort', leave));
    try {
      await settle(bus);
    } catch (error) {
      bus.close();
      throw error;
    }
    whenAborted(bus.ended, () => void rejoin());
  };
  const rejoin = async () => {
    while (!signal.aborted) {
      try {
        await abortableSleep(REJOIN_MS, signal);
        return await join();
      } catch {
        // Still unavailable. Not logged, because the bus may never come back.
      }
    }
  };
  await join();
}
