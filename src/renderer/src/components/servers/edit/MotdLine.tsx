import '@fontsource-variable/pixelify-sans/wght.css';
import { type CSSProperties, useEffect, useState } from 'react';
import { useMediaQuery } from '../../../hooks/useMediaQuery';
import { type MotdSegment, shadowOf } from './motd-text';

/** The game's text style. */
export const gameText = (color: string): CSSProperties => ({
  color,
  textShadow: `2px 2px 0 ${shadowOf(color)}`,
  fontFamily: 'Minecraftia, "Pixelify Sans Variable", "JetBrains Mono Variable", monospace',
});

const GLYPHS = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789!#$%&()*+-./:;<=>?@[]^_{}'];
const REDRAWN_MS = 50;

/**
 * Keeps the spaces and the number of characters, so the words keep their outline.
 */
const scrambled = (text: string): string =>
  [...text]
    .map((letter) => (letter === ' ' ? ' ' : GLYPHS[Math.floor(Math.random() * GLYPHS.length)]))
    .join('');

/** Text whose letters change constantly, as in the game. */
function Obfuscated({ text }: { readonly text: string }) {
  const [shown, setShown] = useState(text);
  const isStill = useMediaQuery('(prefers-reduced-motion: reduce)');
  useEffect(() => {
    setShown(scrambled(text));
    // With reduced motion the letters are scrambled once and then stay, so the text is still
    // unreadable but does not flicker.
    if (isStill) return;
    const clock = setInterval(() => setShown(scrambled(text)), REDRAWN_MS);
    return () => clearInterval(clock);
  }, [text, isStill]);
  // Hidden from screen readers, which would otherwise read out random letters.
  return <span aria-hidden>{shown}</span>;
}

/** One line of a message as the game renders it. */
export function MotdLine({ segments }: { readonly segments: readonly MotdSegment[] }) {
  let start = 0;
  return segments.map((segment) => {
    const { text, color, bold, italic, underlined, strikethrough, obfuscated } = segment;
    // The offset in the line serves as the key: segments "ab" and "cde" get 0 and 2.
    const key = start;
    start += text.length;
    // CSS takes both decorations in one property, so they are joined: "underline line-through".
    const lines = [underlined && 'underline', strikethrough && 'line-through'].filter(Boolean).join(' ');
    return (
      <span
        key={key}
        style={{
          ...gameText(color),
          fontWeight: bold && 700,
          fontStyle: italic && 'italic',
          textDecoration: lines || undefined,
        }}
      >
        {obfuscated ? <Obfuscated text={text} /> : text}
      </span>
    );
  });
}
