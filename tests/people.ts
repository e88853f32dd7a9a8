/*
 * Gives tests several signed-in users who share one set of outside services and one hosted
 * backend. The first user to open the application starts these services, and later users join
 * them. Each user has a separate home, user data and application, and a name from the test leads
 * to the email address, the account and the folder. Closing goes the other way: applications
 * first, then the services, then the homes.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { HostedBackend, userIdOf } from '../sandbox/backend';
import { installGame } from '../sandbox/game';
import type { StandIn } from '../sandbox/stand-in';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

const emailOf = (name: string) => `${name.toLowerCase()}@example.org`;

/** Users with accounts, each with the application on their own computer. */
export class People {
  /**
   * The last code mailed to each address; a newer mail replaces it.
   */
  readonly #codes = new Map<string, string>();
  readonly #users: TestUser[] = [];
  /** Restarts the application of a user, by the user's name. */
  readonly #restarts = new Map<string, (between: (userData: string) => void) => Promise<Page>>();
  /** Outside the checkout, because no server may be in the application's own folder. */
  readonly #homes = mkdtempSync(join(tmpdir(), 'homes-'));
  readonly cloud = new HostedBackend({ onMail: (email, code) => this.#codes.set(email, code) });
  #world: OutsideWorld | undefined;

  /** The service that provides the server programs. */
  get vendor(): StandIn | undefined {
    return this.#world?.vendor;
  }

  /** The folder with a user's servers. */
  serversOf = (name: string): string => join(this.#homes, name, 'VezorIvarive');

  /**
   * Signs in through the application's own calls. The backend hands the mailed code to `#codes`,
   * so it must have arrived when the first call returns.
   */
  async signIn(page: Page, name: string): Promise<void> {
    const email = emailOf(name);
    await page.evaluate((email) => window.hostBridge.ipc.invoke('AUTH_SEND_MAGIC_LINK', { email }), email);
    const token = this.#codes.get(email) ?? '';
    const answer = await page.evaluate((proof) => window.hostBridge.ipc.invoke('AUTH_VERIFY_OTP', proof), {
      email,
      token,
    });
    expect(answer).toMatchObject({ success: true });
  }

  /** Opens the application of a signed-in user, with a server if `serverName` is given. */
  async open(name: string, serverName?: string, env: NodeJS.ProcessEnv = {}): Promise<Page> {
    const user = new TestUser();
    this.#users.push(user);
    // Started only once. The backend is among the services, so it starts and stops with them.
    this.#world ??= await OutsideWorld.start(user, [this.cloud, webApi(undefined, this.cloud)]);
    // Throws if the folder exists, so each name can be opened only once; use `restart` after that.
    mkdirSync(join(this.#homes, name));
    const email = emailOf(name);
    // The account must exist first, because an update of a missing row changes nothing.
    await this.cloud.accounts.open(email);
    await this.cloud.query('update users set username = $1 where id = $2', [name, userIdOf(email)]);
    if (serverName) {
      const serverPath = join(this.serversOf(name), serverName);
      // The game and the list must be on disk before the application opens and reads them.
      await installGame(serverPath);
      mkdirSync(user.userData, { recursive: true });
      const server = {
        id: serverName,
        name: serverName,
        serverPath,
        serverType: 'vanilla',
        version: '1.21.8',
        ram: 512,
      };
      writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([server]));
    }
    const home = { HOME: join(this.#homes, name) };
    // Later entries win, so a test can replace a service's variable or even HOME through `env`.
    const options = { env: { ...this.#world.env, ...home, ...env } };
    const { page, application } = await user.open(options);
    // Keeps the options, so the application comes back with the same environment and user data.
    this.#restarts.set(name, async (between) => {
      await application.kill();
      between(user.userData);
      return (await user.open(options)).page;
    });
    await page.getByText('Not logged in').waitFor();
    await this.signIn(page, name);
    return page;
  }

  /** `between` runs while the application is closed. */
  async restart(name: string, between: (userData: string) => void): Promise<Page> {
    const restart = this.#restarts.get(name);
    if (!restart) throw new Error(`${name} has not opened the application`);
    return restart(between);
  }

  async befriend(one: string, other: string): Promise<void> {
    // The order decides the roles: `one` is the requester and `other` the receiver.
    const ids = [one, other].map((name) => userIdOf(emailOf(name)));
    await this.cloud.query('insert into friends (requester_user, receiver_user) values ($1, $2)', ids);
  }

  async leave(): Promise<void> {
    await Promise.all(this.#users.map((user) => user.leave()));
    // There is no world if nobody opened the application, but the folder of homes exists from the
    // start and must still be removed.
    await this.#world?.stop();
    rmSync(this.#homes, { recursive: true, force: true });
  }
}
