/*
 * Finds accessibility problems in an open page and returns them as readable lines, where an empty
 * list means none. The axe library is put into the page first, because the checks run inside the
 * browser and use its colour functions. The callback there can't see this module's imports, so the
 * theme classes are passed as an argument.
 */
import axe, { type AxeResults, type RunOptions } from 'axe-core';
import type { Page } from 'playwright-core';
import { THEME_CLASSES } from '../src/renderer/src/components/ui/theme/themes';

interface Colour {
  alpha: number;
  parseString(css: string): void;
}

declare global {
  interface Window {
    readonly axe: {
      run(context: Document, options: RunOptions): Promise<AxeResults>;
      readonly commons: {
        readonly color: {
          readonly Color: new () => Colour;
          flattenColors(front: Colour, behind: Colour): Colour;
          getContrast(one: Colour, other: Colour): number;
        };
      };
    };
  }
}

/**
 * The accessibility problems of the current screen. axe checks everything in the current theme; the other
 * themes differ only in their colours, so comparing the colour tokens of each text is enough and much faster.
 */
export async function accessibilityProblems(page: Page, screen: string): Promise<readonly string[]> {
  // A page keeps axe until it navigates or reloads; after that, the next call adds it again.
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source);
  const found = await page.evaluate(async (themes) => {
    const problems: string[] = [];
    const { violations } = await window.axe.run(document, {
      iframes: false,
      preload: false,
      resultTypes: ['violations'],
    });
    for (const { id, impact, nodes } of violations) {
      // Problems that axe rates as minor or moderate are left out.
      if (impact !== 'serious' && impact !== 'critical') continue;
      for (const { html, any, all, none } of nodes) {
        const [reason] = [...any, ...all, ...none];
        problems.push(`${id}: ${reason?.message}\n  ${html.slice(0, 300)}`);
      }
    }

    const { Color, flattenColors, getContrast } = window.axe.commons.color;
    // Computed colours repeat across elements and themes, so each string is parsed once. The
    // cached objects are shared and must not be changed.
    const parsed = new Map<string, Colour>();
    const parse = (css: string): Colour => {
      const colour = parsed.get(css) ?? new Color();
      if (!parsed.has(css)) colour.parseString(css);
      parsed.set(css, colour);
      return colour;
    };
    // Mixes the text colour and the ground behind it, layer by layer, up to the root. Black text
    // in an element with opacity 0.5 on a white parent becomes mid-grey, so the result is about 4
    // to 1 instead of 21 to 1.
    const contrastOf = (text: Element): number => {
      let front = parse(getComputedStyle(text).color);
      let behind = parse('rgb(0 0 0 / 0)');
      for (let at: Element | null = text; at; at = at.parentElement) {
        const { backgroundColor, backgroundImage, opacity } = getComputedStyle(at);
        if (backgroundImage !== 'none') return Number.POSITIVE_INFINITY; // pictures are the same in every theme
        const ground = parse(backgroundColor);
        front = flattenColors(front, ground);
        behind = flattenColors(behind, ground);
        // Opacity applies to an element together with its background, so it comes after the
        // mixing. It changes only the new colours from flattenColors, not the cached ones.
        front.alpha *= Number(opacity);
        behind.alpha *= Number(opacity);
      }
      return getContrast(behind, front);
    };

    const NOT_READ = '[aria-hidden=true], :disabled, [aria-disabled=true], [data-disabled]';
    // An element with several pieces of text is kept once. The set is collected in the current
    // theme and used for all of them.
    const texts = new Set<Element>();
    const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) {
      const element = walker.currentNode.parentElement;
      if (!element?.checkVisibility({ opacityProperty: true }) || !walker.currentNode.textContent?.trim())
        continue;
      const control = element.closest('label')?.control;
      // Disabled controls need no contrast.
      if (control?.matches(':disabled') || element.closest(NOT_READ)) continue;
      texts.add(element);
    }
    const root = document.documentElement;
    const before = root.className;
    for (const theme of themes) {
      root.className = theme;
      for (const text of texts) {
        // Text of 24 pixels or more needs 3 to 1, smaller text 4.5 to 1: a contrast of 4.2 is
        // reported at 16 pixels but not at 24.
        const least = Number.parseFloat(getComputedStyle(text).fontSize) < 24 ? 4.5 : 3;
        const contrast = contrastOf(text);
        if (contrast < least)
          problems.push(`${theme}: contrast ${contrast.toFixed(2)}\n  ${text.outerHTML.slice(0, 300)}`);
      }
    }
    // The loop replaces all classes of the root element, so the original ones are put back before
    // the caller goes on using the page.
    root.className = before;
    return problems;
  }, THEME_CLASSES);
  return [...new Set(found)].map((problem) => `${screen}: ${problem}`);
}
