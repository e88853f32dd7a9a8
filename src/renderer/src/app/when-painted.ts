const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/* A hidden window may load no fonts and draw no frames, so the waits for both are short. */

export async function whenFontsLoaded(): Promise<void> {
  const fonts = Promise.all(
    ['400 13px', '600 13px'].map((font) => document.fonts.load(`${font} "Inter Variable"`, 'a')),
  );
  await Promise.race([fonts.catch(() => {}), wait(500)]);
}

/** Resolves when the current state of the page is drawn. */
export async function whenPainted(): Promise<void> {
  const frame = new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  await Promise.race([frame, wait(100)]);
}
