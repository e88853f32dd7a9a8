/*
 * Translates the conditions in the address of a request, such as "status=eq.online" or
 * "or=(a.eq.1,and(b.gt.2,c.is.null))", to SQL with quoted values and names.
 */

/** An invalid request. */
export class BadRequest extends Error {}

export const quoteName = (name: string): string => `"${name.replaceAll('"', '""')}"`;
export const quoteText = (text: string): string => `'${text.replaceAll("'", "''")}'`;

/** A column, or a path inside a JSON column: "meta_data->>server_id". */
export function columnOf(text: string, table = ''): string {
  const [name = '', ...path] = text.split(/(->>?)/);
  if (!name || /[()]/.test(text)) throw new BadRequest(`"${text}" is not a column`);
  const steps = path.map((step, index) => (index % 2 ? quoteText(step) : step));
  return `${table}${quoteName(name)}${steps.join('')}`;
}

const COMPARISONS: Readonly<Record<string, string>> = {
  eq: '=',
  neq: '<>',
  gt: '>',
  gte: '>=',
  lt: '<',
  lte: '<=',
  like: 'like',
  ilike: 'ilike',
  match: '~',
  imatch: '~*',
};
const CONSTANTS = new Set(['null', 'not_null', 'true', 'false', 'unknown']);

/** The elements of a list: a,"b,c",d. Inside quotation marks, a backslash escapes the next character. */
function elementsOf(list: string): readonly string[] {
  const elements = [...list.matchAll(/(?:^|,)(?:"((?:[^"\\]|\\.)*)"|([^,]*))/gs)];
  return elements.map(([, quoted, plain = '']) => quoted?.replace(/\\(.)/gs, '$1') ?? plain);
}

function condition(column: string, operator: string, value: string): string {
  if (operator === 'is' && CONSTANTS.has(value.toLowerCase())) {
    return `${column} is ${value.toLowerCase().replace('_', ' ')}`;
  }
  if (operator === 'in' && value.startsWith('(') && value.endsWith(')')) {
    const elements = value.length > 2 ? elementsOf(value.slice(1, -1)) : [];
    return elements.length > 0 ? `${column} in (${elements.map(quoteText).join(', ')})` : 'false';
  }
  const comparison = COMPARISONS[operator];
  if (!comparison) throw new BadRequest(`"${operator}.${value}" is not a condition`);
  // In addresses, "*" stands for any text.
  const wanted = operator.endsWith('like') ? value.replaceAll('*', '%') : value;
  return `${column} ${comparison} ${quoteText(wanted)}`;
}

const negated = (text: string, isNegated: boolean) => (isNegated ? `not (${text})` : text);

/** Splits "a.eq.1,or(b.eq.2,c.in.(3,4))" at the commas outside of brackets and quotation marks. */
function partsOf(text: string): readonly string[] {
  const parts = [''];
  let depth = 0;
  for (const [piece] of text.matchAll(/"(?:[^"\\]|\\.)*"|./gs)) {
    if (piece === '(') depth += 1;
    if (piece === ')') depth -= 1;
    if (piece === ',' && depth === 0) parts.push('');
    else parts[parts.length - 1] += piece;
  }
  if (depth !== 0) throw new BadRequest(`"${text}" has open brackets`);
  return parts;
}

function group(kind: string, text: string, table: string): string {
  const parts = partsOf(text).map((part) => {
    const [, not, nested, inner] = /^(not\.)?(and|or)\((.*)\)$/s.exec(part) ?? [];
    if (nested && inner) return negated(group(nested, inner, table), Boolean(not));
    const [, name, isNot, operator, value] = /^([^.]+)\.(not\.)?(\w+)\.(.*)$/s.exec(part) ?? [];
    if (!name || !operator || value === undefined) throw new BadRequest(`"${part}" is not a condition`);
    const plain = operator !== 'in' && value.startsWith('"') ? (elementsOf(value)[0] ?? '') : value;
    return negated(condition(columnOf(name, table), operator, plain), Boolean(isNot));
  });
  return `(${parts.join(` ${kind} `)})`;
}

/** Query parameters that are not conditions. */
const OTHER = new Set(['select', 'order', 'limit', 'offset', 'columns', 'on_conflict']);

/** Combines all conditions of a request. An empty text without conditions. */
export function conditionsOf(query: URLSearchParams, table = ''): string {
  const all = [...query].flatMap(([name, text]) => {
    if (OTHER.has(name)) return [];
    const [, not, kind] = /^(not\.)?(and|or)$/.exec(name) ?? [];
    if (kind) return negated(group(kind, text.slice(1, -1), table), Boolean(not));
    const [, isNot, operator = '', value = ''] = /^(not\.)?(\w+)\.(.*)$/s.exec(text) ?? [];
    return negated(condition(columnOf(name, table), operator, value), Boolean(isNot));
  });
  return all.join(' and ');
}
