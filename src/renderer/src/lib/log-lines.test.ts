/*
 * Checks which log lines count as part of a Java stack trace and which line becomes the title of a
 * folded one.
 */
import { expect, it } from 'vitest';
import { isJavaStackFrameLine, stackTraceSummary } from './log-lines';

const FRAMES = [
  '\tat net.minecraft.server.MinecraftServer.run(MinecraftServer.java:42)',
  '  at com.example.Shop$1.<init>(Shop.java:7) ~[shop-2.1.jar:?]',
  'at TRANSFORMER/minecraft@1.20.1/net.minecraft.Util.lambda$run$0(Util.java:5)',
  '\t... 14 more',
  'Caused by: java.lang.NullPointerException',
];

it.each(FRAMES)('recognises "%s" as a line of a stack trace', (line) => {
  expect(isJavaStackFrameLine(line)).toBe(true);
});

// The near misses lack a parenthesis after the name, lack a number after the dots, or have "Caused
// by:" after other text instead of at the start.
it.each(['at the end of the world', '... and more', 'Mara: Caused by: lag', ''])(
  'does not recognise "%s" as a line of a stack trace',
  (line) => {
    expect(isJavaStackFrameLine(line)).toBe(false);
  },
);

it('uses the first message line as the title of a stack trace', () => {
  // The blank line and the frames are skipped, and the message is trimmed. Frames alone give the
  // fallback title.
  expect(stackTraceSummary([' ', ...FRAMES, ' java.io.IOException: disk full '])).toBe(
    'java.io.IOException: disk full',
  );
  expect(stackTraceSummary(FRAMES)).toBe('Stack trace');
});
