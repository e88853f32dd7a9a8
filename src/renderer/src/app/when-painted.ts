const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/**
 * Resolves when the first screen is drawn with its fonts. A hidden window may draw no frames and load no
 * fonts, so the wait for both is short.
 */
export async function whenPainted(): Promise<void> {
  const fonts = Promise.all(
    ['400 13px', '600 13px'].map((font) => document.fonts.load(`${font} "Inter Variable"`, 'a')),
  );
  await Promise.race([fonts.catch(() => {}), wait(500)]);
  const frame = new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  await Promise.race([frame, wait(100)]);
}
