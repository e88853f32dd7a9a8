import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { PGlite, type Transaction } from '@electric-sql/pglite';
import { dataFolder } from './data-folder';

// Tests and tools, which may be built to any place, run in the project's folder.
const SOURCE = resolve('sandbox/backend');
const IMAGES = resolve('dist/tools');

/** The caller of a request, from the access token. The web API has the role "service_role" and all rights. */
export interface Caller {
  readonly role: 'anon' | 'authenticated' | 'service_role';
  readonly sub?: string;
}

export type Row = Readonly<Record<string, unknown>>;

export interface Column {
  readonly name: string;
  readonly type: string;
  readonly isKey: boolean;
}

/** A table to whose changes clients can subscribe. */
export interface FollowedTable {
  readonly columns: readonly Column[];
  /** Whether the event of a deletion contains the whole old row, not only its key. */
  readonly isFull: boolean;
}

export interface Change {
  readonly type: 'INSERT' | 'UPDATE' | 'DELETE';
  readonly table: string;
  readonly record: Row | null;
  readonly old: Row | null;
}

/** Replaces the change stream of a real server: stores all changes of followed tables until they are sent. */
const CHANGES = `
create schema sandbox;
create table sandbox.changes (
  number bigint generated always as identity, type text, "table" text, record jsonb, old jsonb
);
create function sandbox.note_change() returns trigger language plpgsql security definer as $$
begin
  insert into sandbox.changes (type, "table", record, old) values (
    tg_op, tg_table_name,
    case when tg_op <> 'DELETE' then to_jsonb(new) end, case when tg_op <> 'INSERT' then to_jsonb(old) end
  );
  return null;
end $$;
do $$ declare name text; begin
  for name in select tablename from pg_publication_tables where pubname = 'supabase_realtime' loop
    execute format('create trigger zz_note_change after insert or update or delete on public.%I
      for each row execute function sandbox.note_change()', name);
  end loop;
end $$;`;

const FOLLOWED = `
select tablename as name, c.relreplident = 'f' as "isFull", json_agg(json_build_object(
  'name', a.attname, 'type', t.typname, 'isKey', coalesce(a.attnum = any (i.indkey), false)
)) as columns
from pg_publication_tables p
join pg_class c on c.oid = format('public.%I', tablename)::regclass
join pg_attribute a on a.attrelid = c.oid and a.attnum > 0 and not a.attisdropped
join pg_type t on t.oid = a.atttypid
left join pg_index i on i.indrelid = c.oid and i.indisprimary
where pubname = 'supabase_realtime' group by 1, 2`;

/** Creates the whole database. */
export async function scripts(): Promise<string> {
  const migrations = (await readdir(join(SOURCE, 'migrations'))).sort();
  const files = ['platform.sql', ...migrations.map((name) => join('migrations', name))];
  const texts = await Promise.all(files.map((name) => readFile(join(SOURCE, name), 'utf8')));
  return [...texts, CHANGES].join('\n');
}

/** Settings for a single user on a shared machine. */
const SMALL = ['shared_buffers = 8MB', 'wal_buffers = 64kB', 'max_connections = 2'];

/** Creating a database takes seconds, so it is created once for each version of the scripts and then copied. */
async function openEngine(keptFolder?: string): Promise<PGlite> {
  const sql = await scripts();
  const engineVersion = await readFile(resolve('node_modules/@electric-sql/pglite/package.json'));
  const digest = createHash('sha1').update(sql).update(engineVersion).digest('hex').slice(0, 12);
  const image = join(IMAGES, `backend-${digest}`);
  if (!existsSync(image)) {
    await mkdir(IMAGES, { recursive: true });
    const older = (await readdir(IMAGES)).filter(
      (name) => /^backend-\w{12}$/.test(name) && !image.endsWith(name),
    );
    await Promise.all(older.map((name) => rm(join(IMAGES, name), { recursive: true, force: true })));
    const unfinished = `${image}.${process.pid}`;
    const engine = await PGlite.create({ dataDir: unfinished, postgresqlconf: SMALL });
    await engine.exec(sql);
    await engine.close();
    // Another process may have created the template first.
    await rename(unfinished, image).catch(() => rm(unfinished, { recursive: true }));
  }
  return PGlite.create({ dataDir: await dataFolder(image, keptFolder && `${keptFolder}-${digest}`) });
}

/** The hosted backend's tables, row rules and procedures, created by the real migrations. */
export class Database {
  #opened: PGlite | undefined;
  #followed: ReadonlyMap<string, FollowedTable> = new Map();

  /** With a folder, the rows are kept for later runs. */
  async open(keptFolder?: string): Promise<void> {
    if (this.#opened) return;
    this.#opened = await openEngine(keptFolder);
    const rows = await this.query<FollowedTable & { readonly name: string }>(FOLLOWED);
    this.#followed = new Map(rows.map(({ name, ...table }) => [name, table]));
  }

  get followed(): ReadonlyMap<string, FollowedTable> {
    return this.#followed;
  }

  get #engine(): PGlite {
    if (!this.#opened) throw new Error('The database has not been opened');
    return this.#opened;
  }

  /** Runs one transaction under the row rules of the caller. */
  as<Result>(caller: Caller, work: (transaction: Transaction) => Promise<Result>): Promise<Result> {
    return this.#engine.transaction(async (transaction) => {
      await transaction.query(
        `select set_config('role', $1, true), set_config('request.jwt.claims', $2, true)`,
        [caller.role, JSON.stringify(caller)],
      );
      return work(transaction);
    });
  }

  /** Ignores the row rules. */
  async query<Found = Row>(sql: string, values: readonly unknown[] = []): Promise<readonly Found[]> {
    return (await this.#engine.query<Found>(sql, [...values])).rows;
  }

  /** The changes since the last call, oldest first. */
  takeChanges(): Promise<readonly Change[]> {
    return this.query<Change>(
      `with taken as (delete from sandbox.changes returning *) select * from taken order by number`,
    );
  }
}
