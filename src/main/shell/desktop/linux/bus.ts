import type { EventEmitter } from 'node:events';
import type { Duplex } from 'node:stream';
import type { interface as dbusInterface, Message, MessageBus } from 'dbus-next';
import { abortable, abortableSleep, Deadline, isAbort } from '#node/cancellation';

/*
 * The D-Bus connections of the desktop. The library is loaded with the first one, and a bus that is missing, falls
 * silent or dies is a failure of the call in hand, never more.
 */

type Library = typeof import('dbus-next');

const CONNECT_MS = 5000;
const ANSWER_MS = 10_000;
/** How long to wait before looking whether a lost bus is back. */
const REJOIN_MS = 3000;
const ENDED = 'The connection to D-Bus has ended';

/** Node offers the names of a CommonJS module beside its default, a bundle offers the default alone. */
const loadLibrary = async (): Promise<Library> =>
  ((await import('dbus-next')) as unknown as { default: Library }).default;

/** The library's own connection, which alone tells of its end. */
interface Wire extends EventEmitter {
  readonly stream: Duplex;
  message: (message: Message) => void;
}

/** The socket in an address such as "unix:path=/run/user/1000/bus,guid=...". */
function socketIn(address: string | undefined): string | undefined {
  const path = address?.match(/(?:^|;)unix:(?:[^;]*,)?path=([^,;]+)/)?.[1];
  return path && decodeURIComponent(path);
}

/** The sockets of the user's session and of the system, where they are to be expected. */
export const sessionBus = (): string | undefined =>
  process.env.DBUS_SESSION_BUS_ADDRESS
    ? socketIn(process.env.DBUS_SESSION_BUS_ADDRESS)
    : process.env.XDG_RUNTIME_DIR && `${process.env.XDG_RUNTIME_DIR}/bus`;

export const systemBus = (): string | undefined =>
  socketIn(process.env.DBUS_SYSTEM_BUS_ADDRESS) ?? '/var/run/dbus/system_bus_socket';

export interface Call {
  /** The name of the program that is asked. */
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
    const wire = (bus as unknown as { _connection: Wire })._connection;
    const end = () => this.#ended.abort();
    bus.on('error', end);
    wire.on('end', end);
    wire.stream.on('close', end);
    whenAborted(this.ended, () => {
      // Calls that came before the end are still answered, and an answer to nobody would be thrown at everybody.
      wire.message = () => {};
      wire.stream.destroy();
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
    deadline.allow(CONNECT_MS, `D-Bus at ${socket} does not answer`);
    const greeted = new Promise<void>((resolve, reject) => {
      bus.on('connect', resolve);
      bus.on('error', reject);
      const refused = (message: Message) => {
        if (message.type !== library.MessageType.ERROR) return;
        reject(new Error(`D-Bus refuses the connection: ${message.body[0]}`));
        // The library would answer a refused greeting with a rejection that nobody can catch and that ends the
        // application. A failing listener keeps the message from it.
        throw new Error('Refused');
      };
      bus.on('message', refused);
      bus.on('connect', () => bus.off('message', refused));
    });
    const connection = new BusConnection(library, bus);
    try {
      await abortable(greeted, deadline.signal);
      return connection;
    } catch (error) {
      connection.close();
      throw error;
    } finally {
      deadline.end();
    }
  }

  /** Aborted when the connection has ended, whoever ended it. */
  get ended(): AbortSignal {
    return this.#ended.signal;
  }

  /** Our name on this bus. */
  get name(): string {
    return (this.bus as unknown as { name: string }).name;
  }

  close(): void {
    this.#ended.abort();
  }

  /** Asks another program. Fails when it refuses, takes longer than 10 s or the bus ends. */
  async call({ name, ...call }: Call): Promise<readonly unknown[]> {
    if (this.ended.aborted) throw new Error(ENDED);
    const deadline = new Deadline(this.ended);
    deadline.allow(ANSWER_MS, `${name} does not answer`);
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

  /** Offers an object to the other programs on the bus. */
  offer(path: string, object: dbusInterface.Interface): void {
    this.bus.export(path, object);
  }

  async takeName(name: string): Promise<void> {
    await this.call({ ...DBUS, member: 'RequestName', signature: 'su', body: [name, 0] });
  }

  /** Hears who owns a name: now, and whenever that changes. Answers what ends that. */
  async watchOwner(name: string, changed: (owner: string | undefined) => void): Promise<() => void> {
    const known = await this.#ownerOf(name);
    known.listeners.add(changed);
    changed(known.owner);
    return () => known.listeners.delete(changed);
  }

  /** Hears the signals of the program that owns the name, and nobody else's. Answers what ends that. */
  async onSignal(
    from: Pick<Call, 'name' | 'interface' | 'member'>,
    heard: (body: readonly unknown[], path: string) => void,
  ): Promise<() => void> {
    const known = await this.#ownerOf(from.name);
    const listener = (message: Message) => {
      if (message.interface !== from.interface || message.member !== from.member) return;
      if (message.sender === known.owner) heard(message.body, message.path);
    };
    this.#listeners.add(listener);
    await this.#match(`sender='${from.name}',interface='${from.interface}',member='${from.member}'`);
    return () => this.#listeners.delete(listener);
  }

  #ownerOf(name: string): Promise<NameOwner> {
    const known = this.#owners.get(name) ?? this.#follow(name);
    this.#owners.set(name, known);
    return known;
  }

  async #follow(name: string): Promise<NameOwner> {
    const known: NameOwner = { owner: undefined, listeners: new Set() };
    this.#listeners.add((message) => {
      if (message.sender !== DBUS.name || message.member !== 'NameOwnerChanged') return;
      const [changedName, , owner] = message.body as string[];
      if (changedName !== name) return;
      known.owner = owner || undefined;
      for (const changed of [...known.listeners]) changed(known.owner);
    });
    await this.#match(`sender='${DBUS.name}',member='NameOwnerChanged',arg0='${name}'`);
    const ask = { ...DBUS, member: 'GetNameOwner', signature: 's', body: [name] };
    const [owner] = await this.call(ask).catch(() => []); // nobody has the name
    known.owner = owner as string | undefined;
    return known;
  }

  /** Has the bus pass on these signals. */
  async #match(rule: string): Promise<void> {
    const asked =
      this.#rules.get(rule) ??
      this.call({ ...DBUS, member: 'AddMatch', signature: 's', body: [`type='signal',${rule}`] });
    this.#rules.set(rule, asked);
    await asked;
  }
}

/**
 * Runs what the application does about a message, after the message itself: neither its failure nor its time is the
 * business of whoever sent it.
 */
export function react(run: (() => void) | undefined): void {
  setImmediate(() => {
    try {
      run?.();
    } catch (error) {
      console.error('[Desktop] An event could not be handled:', error);
    }
  });
}

/** Runs something once the signal is aborted, also when it already is. */
export const whenAborted = (signal: AbortSignal, run: () => void): void => {
  if (signal.aborted) run();
  else signal.addEventListener('abort', run, { once: true });
};

/** One connection for everybody who needs one now and then: opened at the first need, and anew after it ended. */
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
 * Does something on a bus now, and again on the next connection whenever the bus was lost, until `signal` ends it.
 * Fails when the first time does.
 */
export async function stayOnBus(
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
        // Still away: there may be nothing to come back to, so this goes on without a word.
      }
    }
  };
  await join();
}
