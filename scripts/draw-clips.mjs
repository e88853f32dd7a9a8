// Records the short clips of the promotion, one for each theme: node scripts/run.mjs scripts/draw-clips.mjs
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { chromium } from 'playwright-core';
import { findBrowsers } from '../src/main/shell/window/find-browser';
import { twoIslands } from '../src/renderer/src/components/online/promotion/two-islands';
import { THEME_CLASSES } from '../src/renderer/src/components/ui/theme/themes';

const FOLDER = 'src/renderer/src/components/online/promotion/clips';
const SECONDS = 12;
const FRAMES_PER_SECOND = 10;
const SCALE = 8;

const count = SECONDS * FRAMES_PER_SECOND;
/**
 * The positions run from 0 to 1 with both ends included, so 12 seconds at 10 frames a second give
 * 121 frames, the last one due at second 12.
 */
const frames = Array.from({ length: count + 1 }, (_, number) => twoIslands(number / count).blocks);
const { width, height } = twoIslands();

/** Runs in the browser, which records the canvas while it is drawn. */
async function record({ themes, frames, width, height, scale, pauseMs }) {
  const clips = themes.map((theme) => {
    // The class on the root element decides the values of the `--art-` properties. The computed
    // style is live, so the colours are copied into an object before the next theme replaces the
    // class.
    document.documentElement.className = theme;
    const style = getComputedStyle(document.documentElement);
    const names = [...new Set(['sky', ...frames.flat().map(([name]) => name)])];
    const colours = Object.fromEntries(names.map((name) => [name, style.getPropertyValue(`--art-${name}`)]));
    const canvas = Object.assign(document.createElement('canvas'), {
      width: width * scale,
      height: height * scale,
    });
    const drawing = canvas.getContext('2d');
    drawing.scale(scale, scale);
    // With a rate of 0 the stream takes no frames by itself, only when `requestFrame` is called on
    // a finished picture.
    const stream = canvas.captureStream(0);
    const recorder = new MediaRecorder(stream, {
      mimeType: 'video/webm;codecs=vp9',
      videoBitsPerSecond: 4_000_000,
    });
    const parts = [];
    recorder.ondataavailable = ({ data }) => parts.push(data);
    const draw = (blocks) => {
      // Each block is a colour name followed by x, y, width and height. The sky goes first and
      // covers the previous frame.
      for (const [name, ...place] of [['sky', 0, 0, width, height], ...blocks]) {
        drawing.fillStyle = colours[name];
        drawing.fillRect(...place);
      }
      stream.getVideoTracks()[0].requestFrame();
    };
    const end = async () => {
      // The listener is added before stopping. The stop event follows the last data, so `parts` is
      // complete once it arrives.
      const ended = new Promise((resolve) => recorder.addEventListener('stop', resolve));
      recorder.stop();
      await ended;
      return Array.from(new Uint8Array(await new Blob(parts).arrayBuffer()));
    };
    return { recorder, draw, end };
  });
  // All themes record side by side, so the whole run takes about as long as one clip.
  for (const { recorder } of clips) recorder.start();
  const start = performance.now();
  for (const [number, blocks] of frames.entries()) {
    // Waiting towards a time counted from the start keeps delays from adding up: frame 30 is due
    // at 3000 ms, so at 2950 ms the wait is 50 ms. A late frame is drawn without further waiting.
    await new Promise((resolve) => setTimeout(resolve, start + number * pauseMs - performance.now()));
    for (const { draw } of clips) draw(blocks);
  }
  return Promise.all(clips.map(({ end }) => end()));
}

/**
 * Chromium does not start as root with its sandbox on, so only root switches it off. Windows has
 * no `getuid`, hence the optional call.
 */
const browser = await chromium.launch({
  executablePath: findBrowsers({ ...process, exists: existsSync })[0],
  args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
});
try {
  const page = await browser.newPage();
  await page.addStyleTag({ content: readFileSync('src/renderer/src/styles/themes.css', 'utf8') });
  const pauseMs = 1000 / FRAMES_PER_SECOND;
  const clips = await page.evaluate(record, {
    themes: THEME_CLASSES,
    frames,
    width,
    height,
    scale: SCALE,
    pauseMs,
  });
  mkdirSync(FOLDER, { recursive: true });
  for (const [index, theme] of THEME_CLASSES.entries()) {
    // The clips come back in the order of the themes, so the index pairs them. Each is an array of
    // numbers that becomes bytes again here.
    writeFileSync(`${FOLDER}/${theme}.webm`, Buffer.from(clips[index]));
  }
} finally {
  await browser.close();
}
