/** An element of a JSON list: its value, and its text including preceding white space. */
interface Element {
  readonly value: unknown;
  readonly text: string;
}

/** Splits a JSON list into its elements. Throws for any other text. */
function readElements(text: string): { readonly elements: readonly Element[]; readonly end: string } {
  if (!Array.isArray(JSON.parse(text))) throw new Error('its content is not a list');
  const elements: Element[] = [];
  const start = text.indexOf('[') + 1;
  let from = start;
  let depth = 0;
  for (const { 0: token, index } of text.slice(start).matchAll(/"(?:[^"\\]|\\.)*"|[[\]{},]/gs)) {
    const at = start + index;
    if (depth === 0 && (token === ',' || token === ']')) {
      const written = text.slice(from, at).trimEnd();
      if (written.trim() !== '') elements.push({ value: JSON.parse(written), text: written });
      if (token === ']') return { elements, end: text.slice(from + written.length) };
      from = at + 1;
    } else if (token === '{' || token === '[') depth++;
    else if (token === '}' || token === ']') depth--;
  }
  throw new Error('it has no end');
}

interface ListChange {
  /** Returns true for elements to remove. */
  readonly removes?: (value: unknown) => boolean;
  readonly adds?: readonly object[];
}

/** Changes a JSON list and keeps the exact text of all other elements. */
export function editJsonList(text: string, { removes = () => false, adds = [] }: ListChange): string {
  const { elements, end } = readElements(text);
  const kept = elements.filter(({ value }) => !removes(value));
  if (kept.length === elements.length && adds.length === 0) return text;
  const isOneLine = elements.length > 0 && !text.trim().includes('\n');
  const added = adds.map((value) =>
    isOneLine ? JSON.stringify(value) : `\n  ${JSON.stringify(value, null, 2).replaceAll('\n', '\n  ')}`,
  );
  const all = [...kept.map((element) => element.text), ...added];
  if (all.length === 0) return '[]';
  const begin = text.slice(0, text.indexOf('[') + 1);
  return (
    begin +
    all.join(',') +
    (isOneLine || end.startsWith('\n') || end.startsWith('\r') ? end : `\n${end.trimStart()}`)
  );
}
