import { isSafePicture } from '../../ui/safe-picture';

/*
 * Descriptions come from outside, with HTML in them. Only what is listed here reaches the page, as elements of React:
 * no scripts, no styles, no frames, no names that could be taken for ours.
 */

/** As much of a parsed element as matters here. */
export interface HtmlNode {
  readonly type: string;
  readonly tagName?: string;
  readonly value?: string;
  readonly properties?: Readonly<Record<string, unknown>>;
  readonly children?: readonly HtmlNode[];
}

const ELEMENTS = new Set(
  'a b blockquote br code dd del details div dl dt em h1 h2 h3 h4 h5 h6 hr i iframe img kbd li ol p pre s span strong sub summary sup table tbody td th thead tr u ul'.split(
    ' ',
  ),
);
/** Their content is no text for people. Of all others that are not listed, the text stays. */
const SILENT = new Set([
  'noscript',
  'object',
  'script',
  'style',
  'svg',
  'math',
  'template',
  'title',
  'textarea',
]);

const ATTRIBUTES = ['align', 'alt', 'colSpan', 'height', 'open', 'rowSpan', 'start', 'title', 'width'];
const ADDRESSES: Readonly<Record<string, (address: string) => boolean>> = {
  href: (address) => /^(?:https?|mailto):/i.test(address),
  src: (address) => /^https?:/i.test(address) || isSafePicture(address),
};

function harmlessProperties(properties: NonNullable<HtmlNode['properties']>): Record<string, unknown> {
  const kept = ATTRIBUTES.filter((name) => properties[name] !== undefined);
  const addresses = Object.keys(ADDRESSES).filter((name) =>
    ADDRESSES[name]?.(String(properties[name] ?? '').trim()),
  );
  return Object.fromEntries([...kept, ...addresses].map((name) => [name, properties[name]]));
}

export const harmless = (nodes: readonly HtmlNode[]): readonly HtmlNode[] =>
  nodes.flatMap((node): readonly HtmlNode[] => {
    if (node.type === 'text') return [node];
    if (node.type !== 'element' || !node.tagName || SILENT.has(node.tagName)) return [];
    const children = harmless(node.children ?? []);
    if (!ELEMENTS.has(node.tagName)) return children;
    return [{ ...node, properties: harmlessProperties(node.properties ?? {}), children }];
  });

/** The video that a frame of YouTube's player shows. */
export const videoIn = (frame: string | undefined): string | undefined =>
  /^https:\/\/www\.youtube(?:-nocookie)?\.com\/embed\/([\w-]+)(?:[?#]|$)/.exec(frame ?? '')?.[1];
