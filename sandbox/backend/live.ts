import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Accounts } from './accounts';
import type { Caller, Change, Database, FollowedTable, Row } from './database';
import { quoteName, quoteText } from './filters';

/** A subscription as the client sends it. The reply to a join adds the id under which changes are sent. */
interface Subscription {
  readonly event: string;
  readonly schema: string;
  readonly table?: string;
  readonly filter?: string;
}

interface Channel {
  readonly socket: WebSocket;
  readonly topic: string;
  readonly joinRef: string | null;
  readonly subscriptions: readonly (Subscription & { readonly id: number })[];
  caller: Caller;
  expiry?: NodeJS.Timeout;
  /** Whether changes are sent. They begin some time after the client has joined. */
  isSending?: boolean;
}

type Message = readonly [
  joinRef: string | null,
  ref: string | null,
  topic: string,
  event: string,
  payload: {
    readonly access_token?: string;
    readonly config?: { readonly postgres_changes?: readonly Subscription[] };
  },
];

/** Longer values are omitted from an event when they did not change. */
const LONGEST_UNCHANGED = 2000;
/** The platform silently ignores subscriptions with longer lists, and never sends their changes. */
const MOST_VALUES = 100;
const LONGEST_TIMER = 2 ** 31 - 1;
/** Longer values are omitted from changes that are too large. */
const LARGEST_VALUE = 64;

/** Whether a row matches "column=eq.value" or "column=in.(a,b)". */
function fits(filter: string | undefined, row: Row): boolean {
  if (!filter) return true;
  const [, column = '', operator, value = ''] = /^(\w+)=(eq|in)\.(.*)$/s.exec(filter) ?? [];
  if (!(column in row)) return false;
  const wanted = operator === 'in' ? value.replace(/^\(|\)$/g, '').split(',') : [value];
  return wanted.length <= MOST_VALUES && wanted.includes(String(row[column]));
}

const keyOf = (row: Row, { columns }: FollowedTable): Row =>
  Object.fromEntries(columns.filter(({ isKey }) => isKey).map(({ name }) => [name, row[name]]));

/** The new row in an event. Unchanged long texts are missing, unless the table publishes whole old rows. */
function recordOf({ record, old, type }: Change, { isFull }: FollowedTable): Row {
  if (!record || !old || type !== 'UPDATE' || isFull) return record ?? {};
  const isNews = (name: string, value: unknown) =>
    typeof value !== 'string' || value.length <= LONGEST_UNCHANGED || value !== old[name];
  return Object.fromEntries(Object.entries(record).filter(([name, value]) => isNews(name, value)));
}

function withoutLargeValues(
  record: Row,
  largestChange: number,
): { readonly record: Row; readonly errors: readonly string[] | null } {
  if (JSON.stringify(record).length <= largestChange) return { record, errors: null };
  const small = Object.entries(record).filter(([, value]) => JSON.stringify(value).length <= LARGEST_VALUE);
  return { record: Object.fromEntries(small), errors: ['Error 413: Payload Too Large'] };
}

/** Sends row changes to subscribed clients. */
export class LiveChanges {
  readonly settings = {
    /** Rejects new subscriptions with this reason. */
    refusal: undefined as string | undefined,
    /** The time from a client's join until the first change is sent. Changes in between are lost. */
    gapMs: 1000,
    largestChange: 1024 * 1024,
  };
  readonly #server = new WebSocketServer({ noServer: true });
  readonly #channels = new Set<Channel>();
  readonly #accounts: Accounts;
  readonly #database: Database;
  #lastId = 0;
  #sending: Promise<void> = Promise.resolve();

  constructor(accounts: Accounts, database: Database) {
    this.#accounts = accounts;
    this.#database = database;
  }

  /** The topics with subscribers. */
  get topics(): readonly string[] {
    return [...this.#channels].map(({ topic }) => topic);
  }

  /** The topics whose changes are sent. */
  get sentTopics(): readonly string[] {
    return [...this.#channels].flatMap(({ topic, isSending }) => (isSending ? topic : []));
  }

  connect(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    this.#server.handleUpgrade(request, socket, head, (client) => {
      client.on('message', (data) => this.#hear(client, JSON.parse(String(data)) as Message));
      client.on('close', () => {
        for (const channel of this.#channels) if (channel.socket === client) this.#forget(channel);
      });
    });
  }

  /** Breaks all connections. Clients may reconnect at once. */
  cut(): void {
    for (const client of this.#server.clients) client.terminate();
  }

  /** Closes all channels, but keeps the connections open. */
  closeChannels(): void {
    for (const channel of this.#channels) this.#close(channel, 'The channel was closed');
  }

  #forget(channel: Channel): void {
    clearTimeout(channel.expiry);
    this.#channels.delete(channel);
  }

  #hear(socket: WebSocket, [joinRef, ref, topic, event, payload]: Message): void {
    const reply = (status: 'ok' | 'error', response: object = {}) =>
      socket.send(JSON.stringify([joinRef, ref, topic, 'phx_reply', { status, response }]));
    const channel = [...this.#channels].find((known) => known.socket === socket && known.topic === topic);
    if (event === 'phx_join') {
      if (channel) this.#forget(channel);
      this.#join({ socket, topic, joinRef }, payload, reply);
    } else if (event === 'phx_leave') {
      if (channel) this.#forget(channel);
      reply('ok');
      socket.send(JSON.stringify([joinRef, joinRef, topic, 'phx_close', {}]));
    } else if (event === 'access_token') {
      if (channel) this.#admit(channel, payload.access_token);
    } else if (event === 'heartbeat') reply('ok');
  }

  #join(
    opened: Pick<Channel, 'socket' | 'topic' | 'joinRef'>,
    { access_token, config }: Message[4],
    reply: (status: 'ok' | 'error', response?: object) => void,
  ): void {
    const subscriptions = (config?.postgres_changes ?? []).map((subscription) => {
      this.#lastId += 1;
      return { ...subscription, id: this.#lastId };
    });
    const channel: Channel = { ...opened, subscriptions, caller: { role: 'anon' } };
    const reason = this.settings.refusal ?? this.#admit(channel, access_token);
    if (reason) {
      reply('error', { reason });
      return;
    }
    this.#channels.add(channel);
    reply('ok', { postgres_changes: subscriptions });
    if (subscriptions.length > 0) setTimeout(() => this.#beginSending(channel), this.settings.gapMs).unref();
  }

  #beginSending(channel: Channel): void {
    if (!this.#channels.has(channel)) return;
    channel.isSending = true;
    const message = {
      status: 'ok',
      extension: 'postgres_changes',
      channel: channel.topic.replace(/^realtime:/, ''),
      message: 'Subscribed to PostgreSQL',
    };
    channel.socket.send(JSON.stringify([channel.joinRef, null, channel.topic, 'system', message]));
  }

  /** Gives the channel the rights of a token until the token expires. Returns the reason for a rejection. */
  #admit(channel: Channel, token: string | undefined): string | undefined {
    clearTimeout(channel.expiry);
    if (!token?.includes('.')) return undefined; // the application's own key
    const claims = this.#accounts.read(token);
    if (typeof claims === 'string') {
      this.#close(channel, `InvalidJWTToken: Token is ${claims}`);
      return `InvalidJWTToken: Token ${claims === 'expired' ? 'has expired' : 'is invalid'}`;
    }
    channel.caller = { role: 'authenticated', sub: claims.sub };
    const leftMs = Math.min(claims.exp * 1000 - Date.now(), LONGEST_TIMER);
    channel.expiry = setTimeout(() => this.#close(channel, 'Access token has expired'), leftMs).unref();
    return undefined;
  }

  #close(channel: Channel, message: string): void {
    if (!this.#channels.has(channel)) return;
    this.#forget(channel);
    const { socket, topic, joinRef } = channel;
    const systemMessage = { status: 'error', extension: 'system', channel: topic, message };
    socket.send(JSON.stringify([joinRef, null, topic, 'system', systemMessage]));
    socket.send(JSON.stringify([joinRef, joinRef, topic, 'phx_close', {}]));
  }

  /** Sends all changes since the last call in order. */
  publish(): Promise<void> {
    this.#sending = this.#sending.then(async () => {
      for (const change of await this.#database.takeChanges()) await this.#send(change);
    });
    return this.#sending;
  }

  async #send(change: Change): Promise<void> {
    const table = this.#database.followed.get(change.table);
    if (!table) return;
    const seen = new Map<string | undefined, boolean>();
    for (const channel of this.#channels) {
      const ids = channel.subscriptions
        .filter((subscription) => this.#concerns(subscription, change, table))
        .map(({ id }) => id);
      if (ids.length === 0 || !channel.isSending) continue;
      const { caller } = channel;
      if (!seen.has(caller.sub)) seen.set(caller.sub, await this.#maySee(caller, change, table));
      if (!seen.get(caller.sub)) continue;
      const data = {
        schema: 'public',
        table: change.table,
        type: change.type,
        commit_timestamp: new Date().toISOString(),
        columns: table.columns.map(({ name, type }) => ({ name, type })),
        ...(change.type !== 'DELETE' &&
          withoutLargeValues(recordOf(change, table), this.settings.largestChange)),
        ...(change.old && { old_record: keyOf(change.old, table) }),
      };
      channel.socket.send(JSON.stringify([null, null, channel.topic, 'postgres_changes', { ids, data }]));
    }
  }

  #concerns({ event, table, filter }: Subscription, change: Change, followed: FollowedTable): boolean {
    if ((event !== '*' && event !== change.type) || (table && table !== change.table)) return false;
    const { record, old } = change;
    return fits(filter, record ?? (followed.isFull ? old : keyOf(old ?? {}, followed)) ?? {});
  }

  /** Row rules apply to changes too. A deleted row can no longer be checked, so all subscribers get its key. */
  async #maySee(caller: Caller, { type, table, record }: Change, followed: FollowedTable): Promise<boolean> {
    if (type === 'DELETE' || !record) return true;
    const key = Object.entries(keyOf(record, followed));
    const where = key
      .map(([name, value]) => `${quoteName(name)} = ${quoteText(String(value))}`)
      .join(' and ');
    const sql = `select 1 from public.${quoteName(table)} where ${where}`;
    try {
      return await this.#database.as(caller, async (tx) => (await tx.query(sql)).rows.length > 0);
    } catch {
      return false; // this user has no access to the table
    }
  }
}
