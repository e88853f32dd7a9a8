/*
 * Answers REST requests for tables and procedures in the format of PostgREST by building SQL text.
 * answerRest opens a transaction for the caller and chooses by path and method: procedures go to
 * call, GET and HEAD become a select, and other methods go to write. Values from a body enter the
 * SQL as one quoted JSON text, which the database converts to the column types. Returned table
 * rows pass through a common table expression named found, which rowsOf turns into JSON. Errors
 * leave the transaction as exceptions, and explain makes replies of them.
 */
import type { Transaction } from '@electric-sql/pglite';
import type { Reply } from '../reply';
import type { SeenRequest } from '../stand-in';
import type { Caller, Database } from './database';
import { BadRequest, columnOf, conditionsOf, quoteName, quoteText } from './filters';

/** The platform's limit for the rows of one response. */
const MOST_ROWS = 1000;

/**
 * With this value in the accept header, a client asks for a bare object instead of an array.
 */
const ONE_ROW = 'application/vnd.pgrst.object+json';

interface Failure {
  readonly code: string;
  readonly message: string;
  readonly details?: string | null;
  readonly hint?: string | null;
}

/**
 * Thrown inside the transaction to stop the request; explain replies with its status and failure
 * unchanged.
 */
class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly failure: Failure,
  ) {
    super(failure.message);
  }
}

/** The requested columns. */
function selected(query: URLSearchParams): string {
  const columns = (query.get('select') ?? '*').replaceAll(/\s/g, '').split(',');
  return columns
    .map((text) => {
      // The star must stay unquoted, or it would be read as the name of a column.
      if (text === '*') return text;
      // A JSON path is named after its last step: `settings->>theme` is returned as "theme".
      const name = text.split(/->>?/).at(-1) ?? text;
      return `${columnOf(text)} as ${quoteName(name)}`;
    })
    .join(', ');
}

function ordered(query: URLSearchParams): string {
  const terms = query.get('order')?.split(',') ?? [];
  const texts = terms.map((term) => {
    const [name = '', ...words] = term.split('.');
    // Turns `nullslast` into ` nulls last`, so `name.desc.nullslast` ends as `desc nulls last`.
    // The words go into the SQL unquoted, so the next line admits just the two valid forms.
    const nulls = words.find((word) => word.startsWith('nulls'))?.replace('nulls', ' nulls ') ?? '';
    if (!/^( nulls (first|last))?$/.test(nulls)) throw new BadRequest(`"${term}" is not an order`);
    return `${columnOf(name)} ${words.includes('desc') ? 'desc' : 'asc'}${nulls}`;
  });
  return texts.length > 0 ? ` order by ${texts.join(', ')}` : '';
}

/**
 * Missing, negative or fractional numbers give undefined and so fall back to the default, while
 * "0" remains 0.
 */
const wholeNumber = (text: string | null) => (text && /^\d+$/.test(text) ? Number(text) : undefined);

/**
 * limit=5000 becomes 1000, and limit=20 with offset=40 is kept as it is.
 */
function slice(query: URLSearchParams): string {
  const limit = Math.min(wholeNumber(query.get('limit')) ?? MOST_ROWS, MOST_ROWS);
  return ` limit ${limit} offset ${wholeNumber(query.get('offset')) ?? 0}`;
}

/** The database itself writes the JSON, so that numbers and times have its exact format. */
async function rowsOf(transaction: Transaction, statement: string, request: SeenRequest): Promise<string> {
  // The statement must be a `with` clause that defines found, because the final select is appended
  // to it.
  const { rows } = await transaction.query<{ readonly count: number; readonly json: string }>(
    `${statement} select count(*)::int as count, coalesce(json_agg(found), '[]')::text as json from found`,
  );
  const { count = 0, json = '[]' } = rows[0] ?? {};
  if (!request.headers.accept?.includes(ONE_ROW)) return json;
  // Cuts the brackets off the array: [{"id":1}] becomes {"id":1}. No row or several rows lead to
  // the 406 below.
  if (count === 1) return json.slice(1, -1);
  throw new Refusal(406, {
    code: 'PGRST116',
    details: `The result contains ${count} rows`,
    hint: null,
    message: 'Cannot coerce the result to a single JSON object',
  });
}

const tableOf = (name: string) => `public.${quoteName(name)}`;

function valuesOf(request: SeenRequest, table: string) {
  const body = JSON.parse(request.body.toString()) as object | readonly object[];
  const rows = Array.isArray(body) ? (body as readonly object[]) : [body];
  const named = request.query.get('columns')?.split(',');
  // Without a `columns` parameter the keys of the first row decide, so a key that occurs only in
  // later rows is not written. Quotes in the parameter are removed because quoteName adds its own.
  const names = named?.map((name) => name.replaceAll('"', '')) ?? Object.keys(rows[0] ?? {});
  return {
    columns: names.map(quoteName),
    source: `json_populate_recordset(null::${table}, ${quoteText(JSON.stringify(rows))}) as given`,
  };
}

function statementFor(request: SeenRequest, name: string): string | undefined {
  const { method, query } = request;
  const table = tableOf(name);
  // The prefix is needed because in an update `given` has columns of the same names, which would
  // make a bare name ambiguous.
  const where = conditionsOf(query, 'target.');
  if (method === 'DELETE' || method === 'PATCH') {
    // A change without a filter would affect the whole table, so it is refused.
    if (!where) {
      throw new Refusal(400, { code: '21000', message: `${method} requires a WHERE clause` });
    }
    if (method === 'DELETE') return `delete from ${table} as target where ${where}`;
    const { columns, source } = valuesOf(request, table);
    // SQL has no update without assignments. write answers such a request without running
    // anything.
    if (columns.length === 0) return undefined;
    const changes = columns.map((column) => `${column} = given.${column}`).join(', ');
    return `update ${table} as target set ${changes} from ${source} where ${where}`;
  }
  const { columns, source } = valuesOf(request, table);
  if (columns.length === 0) return `insert into ${table} as target default values`;
  // A missing header becomes the text "undefined", which does not match.
  // "resolution=merge-duplicates" gives "merge".
  const resolution = /resolution=(\w+)-duplicates/.exec(String(request.headers['prefer']))?.[1];
  const target = query.get('on_conflict');
  // Without on_conflict the primary key decides, found by PostgreSQL's default name for it, such
  // as users_pkey.
  const keys = target
    ? `(${target.split(',').map(quoteName).join(', ')})`
    : `on constraint ${quoteName(`${name}_pkey`)}`;
  const changes = columns.map((column) => `${column} = excluded.${column}`).join(', ');
  // Without a resolution there is no conflict clause, so a duplicate key raises 23505, which
  // explain answers with 409.
  const conflict = {
    merge: ` on conflict ${keys} do update set ${changes}`,
    ignore: ` on conflict ${keys} do nothing`,
  }[resolution ?? ''];
  return `insert into ${table} as target (${columns}) select ${columns} from ${source}${conflict ?? ''}`;
}

const json = (status: number, body: string): Reply => ({
  status,
  body,
  headers: { 'content-type': 'application/json; charset=utf-8' },
});

async function write(transaction: Transaction, request: SeenRequest, name: string): Promise<Reply> {
  const isNew = request.method === 'POST';
  const statement = statementFor(request, name);
  const wantsRows = String(request.headers['prefer']).includes('return=representation');
  if (!statement) return wantsRows ? json(200, '[]') : { status: 204 };
  if (!wantsRows) {
    await transaction.query(statement);
    return { status: isNew ? 201 : 204 };
  }
  // The changed rows are passed on as found, the name rowsOf reads. Selection and order apply to
  // them, but no limit does.
  const written = `with written as (${statement} returning target.*),
    found as (select ${selected(request.query)} from written${ordered(request.query)})`;
  return json(isNew ? 201 : 200, await rowsOf(transaction, written, request));
}

/** The procedure that accepts the given arguments. Further arguments must be optional. */
const PROCEDURE = `
select proname as name, proretset as "isList", prorettype = 'void'::regtype as "isSilent",
  (select json_object_agg(argument, format_type(type, null))
    from unnest(proargnames, proargtypes::oid[]) as arguments (argument, type) where argument = any ($2)) as types
from pg_proc where pronamespace = 'public'::regnamespace and proname = $1
  and $2::text[] <@ coalesce(proargnames, '{}')
  and pronargs - pronargdefaults <= cardinality($2::text[])`;

/**
 * `types` maps the given arguments to their SQL types. It is null if none were given, as the
 * aggregate then has no rows.
 */
interface Procedure {
  readonly isList: boolean;
  readonly isSilent: boolean;
  readonly types: Readonly<Record<string, string>> | null;
}

/**
 * Looks the procedure up by its name and the given argument names first, since the types are
 * needed to unpack the JSON body. For {"a": 1} with an integer argument, the call passes "a" :=
 * given."a" from json_to_record(...) as given ("a" integer). Passing by name leaves omitted
 * arguments to their defaults.
 */
async function call(transaction: Transaction, request: SeenRequest, name: string): Promise<Reply> {
  const text = request.body.toString() || '{}';
  const given = Object.keys(JSON.parse(text) as object);
  const { rows } = await transaction.query<Procedure>(PROCEDURE, [name, given]);
  const [procedure] = rows;
  if (!procedure) {
    throw new Refusal(404, {
      code: 'PGRST202',
      message: `Could not find the function public.${name}(${given.join(', ')}) in the schema cache`,
    });
  }
  const types = Object.entries(procedure.types ?? {});
  const columns = types.map(([argument, type]) => `${quoteName(argument)} ${type}`).join(', ');
  const passed = types
    .map(([argument]) => `${quoteName(argument)} := given.${quoteName(argument)}`)
    .join(', ');
  // Stays empty without arguments, because a record definition needs at least one column.
  const source = columns && ` from json_to_record(${quoteText(text)}) as given (${columns})`;
  const answer = `select to_json(public.${quoteName(name)}(${passed}))::text as json${source}`;
  const answers = (await transaction.query<{ readonly json: string | null }>(answer)).rows;
  // Checked only after the query, since a procedure without a result must still run.
  if (procedure.isSilent) return { status: 204 };
  const texts = answers.map((row) => row.json ?? 'null');
  return json(200, procedure.isList ? `[${texts.join(',')}]` : (texts[0] ?? 'null'));
}

/**
 * SQLSTATE codes for a violated foreign key, a duplicate key and an unknown function.
 */
const STATUS_BY_CODE: Readonly<Record<string, number>> = { '23503': 409, '23505': 409, '42883': 404 };

function explain(error: unknown, caller: Caller): Reply {
  if (error instanceof Refusal) return { status: error.status, json: error.failure };
  if (error instanceof BadRequest || error instanceof SyntaxError) {
    return { status: 400, json: { code: 'PGRST100', message: error.message, details: null, hint: null } };
  }
  const { code, message, detail = null, hint = null } = error as Failure & { readonly detail?: string };
  // Errors without a code do not come from the database and are passed on instead of being
  // answered.
  if (!code) throw error;
  if (code === '42P01') return { status: 404, json: { code: 'PGRST205', message, details: null, hint } };
  // For a missing privilege, an anonymous caller gets 401, as signing in might help; a known user
  // gets 403.
  const forbidden = caller.role === 'anon' ? 401 : 403;
  const status = code === '42501' ? forbidden : (STATUS_BY_CODE[code] ?? 400);
  return { status, json: { code, message, details: detail, hint } };
}

/** Handles a request for a table or a procedure under the row rules of the caller. */
export async function answerRest(
  database: Database,
  caller: Caller,
  request: SeenRequest,
  name: string,
): Promise<Reply> {
  const isCall = request.path.startsWith('/rest/v1/rpc/');
  try {
    // The await keeps a rejection inside the try block; returning the bare promise would bypass
    // explain.
    return await database.as(caller, async (transaction) => {
      if (isCall) return call(transaction, request, name);
      if (request.method !== 'GET' && request.method !== 'HEAD') return write(transaction, request, name);
      const where = conditionsOf(request.query);
      const found = `select ${selected(request.query)} from ${tableOf(name)}${where && ` where ${where}`}`;
      // Order and limit belong inside found, so rowsOf counts the rows of this page, not of the
      // whole table.
      const page = `with found as (${found}${ordered(request.query)}${slice(request.query)})`;
      return json(200, await rowsOf(transaction, page, request));
    });
  } catch (error) {
    return explain(error, caller);
  }
}
