import type { Options } from 'rehype-sanitize';
import { isSafePicture } from '../../ui/safe-picture';

const TAGS =
  'a b blockquote br code dd del details div dl dt em h1 h2 h3 h4 h5 h6 hr i iframe img kbd li ol p pre s span strong sub summary sup table tbody td th thead tr u ul';

/**
 * The HTML that descriptions from outside may contain. Other elements are removed, but their text stays, except for the
 * elements in `strip`.
 */
export const HARMLESS_HTML: Options = {
  tagNames: TAGS.split(' '),
  strip: ['noscript', 'object', 'script', 'style', 'svg', 'math', 'template', 'title', 'textarea'],
  attributes: {
    '*': ['align', 'alt', 'colSpan', 'height', 'open', 'rowSpan', 'start', 'title', 'width'],
    a: ['href'],
    iframe: ['src'],
    img: ['src'],
  },
  // The library's own defaults would apply to what is left out here.
  ancestors: {},
  required: {},
  protocols: {}, // `harmlessAddress` checks the addresses, because it also has to look into pictures
};

/** Returns the address of a link, a picture or a frame, or undefined if it is not safe to use. */
export function harmlessAddress(address: string, attribute: string): string | undefined {
  const url = address.trim();
  const isHarmless =
    attribute === 'href' ? /^(?:https?|mailto):/i.test(url) : /^https?:/i.test(url) || isSafePicture(url);
  return isHarmless ? address : undefined;
}

/** The id of the video in an embedded YouTube player. */
export const videoIn = (frame: string | undefined): string | undefined =>
  /^https:\/\/www\.youtube(?:-nocookie)?\.com\/embed\/([\w-]+)(?:[?#]|$)/.exec(frame ?? '')?.[1];
