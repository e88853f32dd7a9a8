// biome-ignore lint/style/noRestrictedImports: the test reads the style sheet as a file.
import { readFileSync } from 'node:fs';
import { describe, expect, it } from 'vitest';
import { THEME_CLASSES } from '../components/ui/theme/themes';

/**
 * Read as plain text beside this module, so the tests see the declarations exactly as written.
 */
const sheet = readFileSync(new URL('./themes.css', import.meta.url), 'utf8');

/**
 * Each part runs from 0 to 1. The channels hold linear light, as `luminance` needs; `over` encodes
 * them for blending and decodes the result.
 */
type Colour = readonly [red: number, green: number, blue: number, alpha: number];

/** A colour of the style sheet as linear light, clipped to the sRGB range. */
function parse(text: string): Colour {
  // Takes six or eight lower-case digits; shorter or upper-case forms end in the error below. The
  // last pair is the alpha: "#ffffff80" gives 128 / 255, about 0.5.
  const hex = /^#([0-9a-f]{6})([0-9a-f]{2})?$/.exec(text);
  if (hex?.[1]) {
    const channel = (at: number) => {
      const value = Number.parseInt((hex[1] ?? '').slice(at, at + 2), 16) / 255;
      return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
    };
    return [channel(0), channel(2), channel(4), hex[2] ? Number.parseInt(hex[2], 16) / 255 : 1];
  }
  // Lightness must be a plain number and alpha a percentage: "oklch(0.7 0.1 250 / 12%)" has alpha
  // 0.12.
  const oklch = /^oklch\(([\d.]+) ([\d.]+) ([\d.]+)(?: \/ ([\d.]+)%)?\)$/.exec(text);
  if (!oklch) throw new Error(`Not a colour: ${text}`);
  const [lightness = 0, chroma = 0, hue = 0] = oklch.slice(1, 4).map(Number);
  // Chroma and hue are polar coordinates, and OKLab needs the Cartesian ones. The cubes below undo
  // its cube root before the matrix leads to linear sRGB.
  const a = chroma * Math.cos((hue * Math.PI) / 180);
  const b = chroma * Math.sin((hue * Math.PI) / 180);
  const l = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const m = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const s = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3;
  const clip = (value: number) => Math.min(1, Math.max(0, value));
  return [
    clip(4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s),
    clip(-1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s),
    clip(-0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s),
    oklch[4] ? Number(oklch[4]) / 100 : 1,
  ];
}

const encode = (linear: number) =>
  linear <= 0.0031308 ? linear * 12.92 : 1.055 * linear ** (1 / 2.4) - 0.055;
const decode = (value: number) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4);

/** Browsers blend transparent colours in the encoded values. */
function over(top: Colour, below: Colour): Colour {
  // White with alpha 0.1 over black is 0.1 encoded, about 0.01 linear. The lower colour counts as
  // opaque, so its own alpha is ignored.
  const mix = (at: 0 | 1 | 2) => decode(encode(top[at]) * top[3] + encode(below[at]) * (1 - top[3]));
  return [mix(0), mix(1), mix(2), 1];
}

/**
 * Alpha has no influence here, so a transparent colour must go through `over` first.
 */
const luminance = ([red, green, blue]: Colour) => 0.2126 * red + 0.7152 * green + 0.0722 * blue;

/**
 * Sorting makes the order of the arguments irrelevant. The ratio runs from 1 for equal luminance
 * to 1.05 / 0.05 = 21 for white and black.
 */
function contrast(one: Colour, other: Colour): number {
  const [dark = 0, bright = 0] = [luminance(one), luminance(other)].sort((a, b) => a - b);
  return (bright + 0.05) / (dark + 0.05);
}

/**
 * Comments go first, so that braces or names in them are not read as rules. A later block for the
 * same selector replaces the earlier one instead of adding to it.
 */
function readThemes(): Map<string, Map<string, string>> {
  const themes = new Map<string, Map<string, string>>();
  for (const [, selectors = '', body = ''] of sheet
    .replace(/\/\*[\s\S]*?\*\//g, '')
    .matchAll(/([^{}]+)\{([^}]*)\}/g)) {
    const names = new Map<string, string>();
    // A declaration without a closing semicolon is not found, even at the end of a block.
    for (const [, name = '', value = ''] of body.matchAll(/--([\w-]+):\s*([^;]+);/g)) names.set(name, value);
    for (const selector of selectors.split(',')) themes.set(selector.trim(), names);
  }
  return themes;
}

const themes = readThemes();

describe('themes', () => {
  it('each theme has a class, and all set the same names', () => {
    // Any further selector in the sheet fails this too, not just a missing theme.
    expect([...themes.keys()].sort()).toEqual([':root', ...THEME_CLASSES.map((name) => `.${name}`)].sort());
    const names = [...(themes.get(':root')?.keys() ?? [])];
    // The key lists are not sorted, so the themes must also declare their names in the same order.
    for (const [selector, theme] of themes) expect([...theme.keys()], selector).toEqual(names);
  });

  it.each([...themes])('%s: every text is readable on every background', (_selector, theme) => {
    // A missing name becomes an empty text, on which `parse` throws, so it cannot pass unnoticed.
    const colour = (name: string) => parse(theme.get(name) ?? '');
    const tooFaint: string[] = [];
    const check = (what: string, text: Colour, ground: Colour) => {
      const ratio = contrast(text, ground);
      // 4.5 is the WCAG AA minimum for normal text. Failures are collected so that one run shows
      // them all; 4.496 fails although it is printed as 4.50.
      if (ratio < 4.5) tooFaint.push(`${what}: ${ratio.toFixed(2)}`);
    };

    const states = ['accent', 'online', 'starting', 'stopping', 'danger'];
    for (const ground of ['background', 'surface', 'card']) {
      for (const text of ['text', 'muted', 'faint', ...states])
        check(`${text} on ${ground}`, colour(text), colour(ground));
      check(
        `accent on accent-soft on ${ground}`,
        colour('accent'),
        over(colour('accent-soft'), colour(ground)),
      );
      for (const text of ['text', 'muted'])
        check(
          `${text} on accent-soft on ${ground}`,
          colour(text),
          over(colour('accent-soft'), colour(ground)),
        );
    }
    for (const text of ['text', 'muted']) check(`${text} on raised`, colour(text), colour('raised'));
    // The first entry, accent, is left out because it has its own soft background above.
    for (const state of states.slice(1)) {
      const [red, green, blue] = colour(state);
      const tint = over([red, green, blue, 0.1], colour('card'));
      for (const text of [state, 'text', 'muted'])
        check(`${text} on the tint of ${state}`, colour(text), tint);
    }
    check('on-accent on accent', colour('on-accent'), colour('accent'));
    expect(tooFaint).toEqual([]);
  });
});
