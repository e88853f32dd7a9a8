import { StandIn } from '../stand-in';
import { Accounts } from './accounts';
import { Database, type Row } from './database';
import { LiveChanges } from './live';
import { answerRest } from './rest';

export { userIdOf } from './accounts';

const KEY = 'sandbox';
const SILENCE_CHECK_MS = 30_000;

interface BackendOptions {
  /** The folder that keeps the rows for later runs. Without a folder, each run starts empty. */
  readonly keptFolder?: string;
  /** Called with each sign-in code that a real backend would mail. */
  readonly onMail?: (email: string, code: string) => void;
}

/**
 * The hosted backend with its real tables, row rules, procedures and live changes. The start takes seconds and more than a
 * hundred megabytes, so tests that only need a signed-in user should use the small stand-in.
 */
export class HostedBackend extends StandIn {
  readonly accounts: Accounts;
  readonly live: LiveChanges;
  readonly #database: Database;
  readonly #keptFolder: string | undefined;
  #scheduler: NodeJS.Timeout | undefined;

  constructor({ keptFolder, onMail }: BackendOptions = {}) {
    const database = new Database();
    const accounts = new Accounts(
      (id, email) =>
        database.query('insert into auth.users (id, email) values ($1, $2) on conflict do nothing', [
          id,
          email,
        ]),
      onMail,
    );
    const live = new LiveChanges(accounts, database);
    const rest = async (request: Parameters<typeof answerRest>[2], { name = '' }) => {
      const caller = accounts.callerOf(request);
      if (typeof caller === 'string') {
        return {
          status: 401,
          json: { code: 'PGRST301', message: `JWT ${caller}`, details: null, hint: null },
        };
      }
      const reply = await answerRest(database, caller, request, name);
      if (request.method !== 'GET') void live.publish();
      return reply;
    };
    super(
      'backend',
      {
        ...accounts.routes(),
        'POST /rest/v1/rpc/:name': rest,
        'GET /rest/v1/:name': rest,
        'POST /rest/v1/:name': rest,
        'PATCH /rest/v1/:name': rest,
        'DELETE /rest/v1/:name': rest,
      },
      (url) => ({ backend: { url, anonymousKey: KEY } }),
    );
    this.#database = database;
    this.#keptFolder = keptFolder;
    this.accounts = accounts;
    this.live = live;
    this.upgrade = (request, socket, head) => live.connect(request, socket, head);
  }

  /** The lifetime of new tokens. */
  get sessions() {
    return this.accounts.sessions;
  }

  /** Runs SQL with all rights. */
  async query<Found = Row>(sql: string, values: readonly unknown[] = []): Promise<readonly Found[]> {
    const rows = await this.#database.query<Found>(sql, values);
    await this.live.publish();
    return rows;
  }

  /** Runs with the rights of the web API, which ignore the row rules. */
  async queryAsService<Found = Row>(sql: string, values: readonly unknown[] = []): Promise<readonly Found[]> {
    const { rows } = await this.#database.as({ role: 'service_role' }, (transaction) =>
      transaction.query<Found>(sql, [...values]),
    );
    await this.live.publish();
    return rows;
  }

  override async start(): Promise<this> {
    await this.#database.open(this.#keptFolder);
    this.#scheduler ??= setInterval(
      () => void this.query('select public.mark_silent_offline()'),
      SILENCE_CHECK_MS,
    ).unref();
    return super.start();
  }

  /** Keeps the rows for the next start. */
  override async stop(): Promise<void> {
    clearInterval(this.#scheduler);
    this.#scheduler = undefined;
    const stopped = super.stop();
    this.live.cut();
    await stopped;
  }
}
