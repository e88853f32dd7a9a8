import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { StoredServer } from '#shared/types/server-record';
import { HostedBackend, userIdOf } from '../sandbox/backend';
import { addSampleRows } from '../sandbox/backend/sample-rows';
import { installGame } from '../sandbox/game';
import { fabric } from '../sandbox/stand-ins/loaders';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import { paper } from '../sandbox/stand-ins/paper';
import { productStatus } from '../sandbox/stand-ins/product-status';
import { tunnelService } from '../sandbox/stand-ins/tunnel-service';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TUNNEL_AGENT } from '../sandbox/tunnel-agent';
import { type LaunchOptions, type RunningApplication, TestUser } from './application';
import { OutsideWorld } from './outside-world';

const HOUR = 3_600_000;
const EMAIL = 'mara@example.org';

/** Servers of a user who has played for a while. The first one is running. */
const SERVERS = [
  { name: 'Lantern Cove', serverType: 'paper', version: '1.21.8', motd: 'Friday nights, tea included' },
  { name: 'Cogs & Steam', serverType: 'fabric', version: '1.21.1', motd: 'Trains, mills and machines' },
  { name: 'Quiet Hills', serverType: 'vanilla', version: '1.21.8', motd: 'Survival without hurry' },
  { name: 'Dragons at Dawn', serverType: 'neoforge', version: '1.21.1', motd: 'Bring a saddle' },
] as const;

/** The application of a user with servers, friends, tunnels and notifications, and all outside services. */
export class PopulatedHome {
  readonly #user = new TestUser();
  /** Outside the checkout, because no server may be in the application's own folder. */
  readonly folder = mkdtempSync(join(tmpdir(), 'mara-'));
  /**
   * Both stay undefined until start and open have run, so leave also works after a failure
   * halfway.
   */
  #world: OutsideWorld | undefined;
  #application: RunningApplication | undefined;
  /**
   * Holds the latest code for each address, as a new mail replaces the older entry.
   */
  readonly #codes = new Map<string, string>();
  readonly cloud = new HostedBackend({ onMail: (email, code) => this.#codes.set(email, code) });
  readonly status = productStatus();

  /** Starts all outside services. */
  async start(): Promise<void> {
    // The web API gets the same tunnel service and backend objects that are started beside it, not
    // copies of its own.
    const tunnels = tunnelService();
    this.#world = await OutsideWorld.start(this.#user, [
      ...[this.cloud, tunnels, webApi(tunnels, this.cloud), this.status],
      ...[paper(), fabric(), modrinth()],
    ]);
    // This sends queries to the backend, so it comes after the services have started.
    await this.#befriend();
  }

  /** Opens the application without servers and without an account. */
  async open(options: LaunchOptions = {}): Promise<Page> {
    // The key file is written before the first launch, when nothing has created this folder yet.
    mkdirSync(this.#user.userData, { recursive: true });
    writeFileSync(join(this.#user.userData, 'playit_agent_key'), 'sandbox-free-mara');
    const env = { ...this.#world?.env, ...TUNNEL_AGENT, HOME: this.folder };
    // The env built here replaces one given in the options; the two are not merged.
    const { application, page } = await this.#user.open({ ...options, env });
    this.#application = application;
    return page;
  }

  async signIn(page: Page): Promise<void> {
    await page.evaluate((email) => window.hostBridge.ipc.invoke('AUTH_SEND_MAGIC_LINK', { email }), EMAIL);
    // The code is read only after the first call has resolved, because the mail callback fills the
    // map in the meantime.
    const proof = { email: EMAIL, token: this.#codes.get(EMAIL) ?? '' };
    await page.evaluate((proof) => window.hostBridge.ipc.invoke('AUTH_VERIFY_OTP', proof), proof);
    // A friend's name shows that the data of the account has arrived, not just that the code was
    // accepted.
    await page.getByRole('complementary', { name: 'Friends' }).getByText('Ilja').first().waitFor();
  }

  async addServers(page: Page): Promise<void> {
    for (const [place, { motd, ...kind }] of SERVERS.entries()) {
      const serverPath = join(this.folder, 'VezorIvarive', kind.name);
      await installGame(serverPath, { properties: { motd, 'max-players': 12 } });
      // Place 0 was active just now, place 1 26 hours ago and place 3 78 hours ago, so no two
      // servers share a calendar day.
      const lastActive = Date.now() - place * 26 * HOUR;
      // The motd was split off above because it belongs in the properties file, not in the record.
      const server: StoredServer = { ...kind, id: `server-${place}`, serverPath, ram: 2048, lastActive };
      await page.evaluate((server) => window.hostBridge.ipc.invoke('ADD_SERVER', server), server);
    }
  }

  /**
   * Gives the user one friend and one notification from somebody else. The ids are computed from
   * the addresses, so they need no lookup.
   */
  async #befriend(): Promise<void> {
    await addSampleRows(this.cloud);
    // Turns a name like ilja into Ilja.
    await this.cloud.query('update users set username = initcap(username)');
    const [mara, ilja, oleg] = ['mara', 'ilja', 'oleg'].map((name) => userIdOf(`${name}@example.org`));
    await this.cloud.query('insert into friends (requester_user, receiver_user) values ($1, $2)', [
      ilja,
      mara,
    ]);
    await this.cloud.query(
      `insert into notifications (type, sender_id, receiver_id) values ('friends', $1, $2)`,
      [oleg, mara],
    );
  }

  async leave(): Promise<void> {
    this.#application?.process.kill('SIGTERM'); // the application also ends its servers
    // Nothing is deleted before the process has ended, as it could still write to its folders.
    await this.#application?.exited;
    await this.#user.leave();
    await this.#world?.stop();
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
