// Loaded on demand, to save memory in idle services.
import { type Document, isCollection, isMap, isPair, isScalar, stringify, type YAMLMap } from 'yaml';
import { parseDocument } from '#node/yaml';

export { parseDocument };

/** Undefined removes the setting. */
export type Setting = readonly [path: readonly string[], value: string | number | boolean | undefined];

/** A range of a text, and its replacement. */
interface Edit {
  /**
   * Offsets into the text, with `to` exclusive. Equal offsets insert without removing anything.
   */
  readonly from: number;
  readonly to: number;
  readonly text: string;
}

/**
 * The library gives a node's start, the end of its value and the end of the whole node. Index 1
 * therefore leaves out a trailing comment.
 */
const rangeOf = (node: unknown): readonly number[] | undefined =>
  (node as { readonly range?: readonly number[] | null } | null)?.range ?? undefined;

/**
 * Width 0 turns off folding, so that a long text such as a token stays on one line.
 */
const written = (value: Setting[1]) => stringify(value, { lineWidth: 0 }).trimEnd();

/** The lines of a setting and of its enclosing sections. */
const linesFor = (keys: readonly string[], value: Setting[1], indent: number): string =>
  `${keys.map((key, depth) => `${' '.repeat(indent + 2 * depth)}${key}:`).join('\n')} ${written(value)}`;

const pairAt = (map: YAMLMap, key: string) =>
  map.items.find((pair) => (isScalar(pair.key) ? pair.key.value : pair.key) === key);

/** The end of the last value below a node. */
function endOf(node: unknown): number | undefined {
  // A key without a value ends where the key itself ends.
  if (isPair(node)) return endOf(node.value) ?? endOf(node.key);
  if (isCollection(node) && node.items.length > 0 && !node.flow) return endOf(node.items.at(-1));
  return rangeOf(node)?.[1];
}

function findEdit(text: string, document: Document, [path, value]: Setting): Edit | undefined {
  const lineBegin = (at: number) => text.lastIndexOf('\n', at - 1) + 1;
  // Without a further line break, indexOf gives -1, the sum becomes 0, and the result is the
  // length of the text.
  const lineEnd = (at: number) => (text.indexOf('\n', at) + 1 || text.length + 1) - 1;
  let map: unknown = document.contents;
  for (const [depth, key] of path.entries()) {
    // Braces hold their settings within a line, so there are no lines to edit and the document is
    // rewritten.
    if (!isMap(map) || map.flow) return undefined;
    const begin = rangeOf(map.items[0]?.key)?.[0];
    const end = endOf(map);
    if (begin === undefined || end === undefined) return undefined;
    // The column of the first key, so that new keys line up with their neighbours, for example at
    // four spaces.
    const indent = begin - lineBegin(begin);
    const rest = path.slice(depth);
    const pair = pairAt(map as YAMLMap, key);
    if (!pair) {
      // Inserting at the end of the line, not of the value, keeps a trailing comment with its own
      // setting.
      const at = lineEnd(end);
      return { from: at, to: at, text: `\n${linesFor(rest, value, indent)}` };
    }
    const keyEnd = rangeOf(pair.key)?.[1];
    const valueEnd = endOf(pair);
    if (keyEnd === undefined || valueEnd === undefined) return undefined;
    if (rest.length === 1 && value === undefined) {
      return { from: lineBegin(keyEnd), to: lineEnd(valueEnd) + 1, text: '' };
    }
    const range = rangeOf(pair.value);
    const isEmpty = isCollection(pair.value) ? pair.value.items.length === 0 : isScalar(pair.value);
    if (rest.length === 1) {
      // An empty value has a range of no length. Only a written scalar can be swapped on its own,
      // which preserves the comment behind it; otherwise everything from the colon on is replaced.
      const isInline = range && range[0] !== range[1];
      return isInline && isScalar(pair.value)
        ? { from: range[0] as number, to: range[1] as number, text: written(value) }
        : { from: keyEnd, to: Math.max(valueEnd, keyEnd + 1), text: `: ${written(value)}` };
    }
    // The path goes deeper, but there is no section yet. For `remote: {}` and the port 1, the text
    // from the colon to the brace becomes a colon and the line `  port: 1`. A plain value in the
    // way is replaced likewise.
    if (isEmpty) {
      const lines = linesFor(rest.slice(1), value, indent + 2);
      return { from: keyEnd, to: Math.max(valueEnd, keyEnd + 1), text: `:\n${lines}` };
    }
    map = pair.value;
  }
  return undefined;
}

/**
 * Writes the whole document anew, for settings that cannot be edited in place. Comments stay; spacing becomes
 * standard.
 */
function rewriteDocument(document: Document, [path, value]: Setting): string {
  if (value === undefined) document.deleteIn(path);
  else {
    for (let depth = 1; depth < path.length; depth++) {
      const above = path.slice(0, depth);
      // Goes from the outermost section inwards, since each step needs a map above it. Anything
      // else in the way gives place to an empty map.
      if (!isMap(document.getIn(above, true))) document.setIn(above, document.createNode({}));
    }
    document.setIn(path, value);
  }
  return document.toString({ lineWidth: 0 });
}

function change(text: string, setting: Setting): string {
  const [path, value] = setting;
  const document = parseDocument(text);
  // This also covers removing an absent setting, so findEdit never inserts an undefined value.
  if (document.getIn(path) === value) return text;
  const edit = findEdit(text, document, setting);
  const edited = edit && text.slice(0, edit.from) + edit.text + text.slice(edit.to);
  const read = edited === undefined ? undefined : parseDocument(edited);
  // The edit counts only if the new text parses and gives back the value. Until then `document` is
  // unchanged and can still serve for the rewrite.
  const isRight = read?.errors.length === 0 && read.getIn(path) === value;
  return edited !== undefined && isRight ? edited : rewriteDocument(document, setting);
}

/** Sets values in a YAML text and keeps all other text unchanged. */
export function changeYaml(text: string, settings: readonly Setting[]): string {
  // Texts with mixed line ends are not converted, because the way back would alter lines that no
  // setting touches.
  const isOfWindows = text.includes('\r\n') && !/(?<!\r)\n/.test(text);
  // Every setting is applied to the result of the one before and parsed afresh, as each edit
  // shifts the offsets.
  const changed = settings.reduce(change, isOfWindows ? text.replaceAll('\r\n', '\n') : text);
  return isOfWindows ? changed.replaceAll('\n', '\r\n') : changed;
}
