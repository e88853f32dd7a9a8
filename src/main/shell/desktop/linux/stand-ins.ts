/*
 * Runs a private dbus-daemon in a temporary folder and puts objects on it that are described by
 * plain tables. The socket path depends only on the folder, so a bus can be killed and run again
 * under the same address, which lets tests observe reconnecting. Objects are served over ordinary
 * connections to that bus, each under a well-known name.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { interface as dbusInterface } from 'dbus-next';
import { BusConnection } from './bus';

/*
 * For tests: a separate D-Bus, and objects on it that act as panels, notification servers and other parts of the
 * desktop.
 */

const CONFIG = (socket: string, limits: string) => `<!DOCTYPE busconfig PUBLIC
  "-//freedesktop//DTD D-BUS Bus Configuration 1.0//EN" "http://www.freedesktop.org/standards/dbus/1.0/busconfig.dtd">
<busconfig>
  <type>session</type>
  <listen>unix:path=${socket}</listen>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/>
  </policy>
  ${limits}
</busconfig>`;

export class TestBus {
  #daemon: ChildProcess | undefined;

  private constructor(
    private readonly folder: string,
    private readonly limits: string,
  ) {}

  get socket(): string {
    return join(this.folder, 'bus');
  }

  get address(): string {
    return `unix:path=${this.socket}`;
  }

  /**
   * The limits are inserted into the configuration as they are, so they must be valid XML
   * elements. They are kept for later runs too.
   */
  static async start(limits = ''): Promise<TestBus> {
    const bus = new TestBus(await mkdtemp(join(tmpdir(), 'test-bus-')), limits);
    await bus.run();
    return bus;
  }

  async run(): Promise<void> {
    const config = join(this.folder, 'bus.conf');
    await writeFile(config, CONFIG(this.socket, this.limits));
    this.#daemon = spawn('dbus-daemon', [`--config-file=${config}`, '--nofork', '--print-address'], {
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    // The daemon prints its address when it is ready, so the first output means that clients can
    // connect.
    if (this.#daemon.stdout) await once(this.#daemon.stdout, 'data');
  }

  /** Kills the bus, to test a crash. */
  async kill(): Promise<void> {
    const daemon = this.#daemon;
    // A daemon that has already exited emits no second "exit" event, so waiting for one would
    // never end. This also lets end() follow an earlier kill().
    if (!daemon || daemon.exitCode !== null || daemon.signalCode !== null) return;
    daemon.kill('SIGKILL');
    await once(daemon, 'exit');
    // A killed daemon leaves its socket file behind, and the next run needs the same path.
    await rm(this.socket, { force: true });
  }

  async end(): Promise<void> {
    await this.kill();
    await rm(this.folder, { recursive: true, force: true });
  }

  connect(): Promise<BusConnection> {
    return BusConnection.open(this.socket);
  }
}

type Method = (...args: never[]) => unknown;

interface Members {
  readonly properties?: Readonly<Record<string, readonly [signature: string, value: unknown]>>;
  readonly methods?: Readonly<Record<string, readonly [takes: string, answers: string, run: Method]>>;
  readonly signals?: Readonly<Record<string, string>>;
}

/** Exports an object with these members. Returns a function that sends its signals. */
export async function serve(
  bus: BusConnection,
  { name, path, interface: id }: { name: string; path: string; interface: string },
  { properties = {}, methods = {}, signals = {} }: Members,
): Promise<(signal: string, ...body: unknown[]) => void> {
  // Each call gets its own class, because the members are written to the prototype and would
  // otherwise mix between served objects.
  class Served extends bus.library.interface.Interface {}
  const members = Served.prototype as unknown as Record<string, unknown>;
  for (const [key, [, value]] of Object.entries(properties)) members[key] = value;
  for (const [key, [, , run]] of Object.entries(methods)) members[key] = run;
  for (const [key, signature] of Object.entries(signals)) {
    // What this method returns becomes the body of the signal. With the signature "s" that is the
    // value itself, with "ui" the list of both values.
    members[key] = (...body: unknown[]) => (signature.length === 1 ? body[0] : body);
  }
  const each = <From, To>(from: Readonly<Record<string, From>>, to: (value: From) => To) =>
    Object.fromEntries(Object.entries(from).map(([key, value]) => [key, to(value)]));
  Served.configureMembers({
    properties: each(properties, ([signature]) => ({ signature })),
    methods: each(methods, ([inSignature, outSignature]) => ({ inSignature, outSignature })),
    signals: each(signals, (signature) => ({ signature })),
  });
  const object: dbusInterface.Interface = new Served(id);
  // The object is offered before the name is taken, so a client that waits for the name finds the
  // object at once.
  bus.offer(path, object);
  await bus.takeName(name);
  // Signal names that were not declared are silently ignored.
  return (signal, ...body) => (object as unknown as Record<string, Method>)[signal]?.(...(body as never[]));
}
