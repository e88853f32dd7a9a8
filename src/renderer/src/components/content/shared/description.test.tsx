/*
 * Renders Markdown to a string and checks what is left of the author's HTML. The table covers
 * input that must disappear or be replaced, and the two later tests cover what must survive:
 * ordinary formatting, and a video as a link.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, it } from 'vitest';
import { MarkdownText } from './MarkdownText';

/**
 * Removes the wrapper with its long class list, so that patterns can be anchored to the content.
 * The `g` flag is needed to cut both the opening and the closing tag.
 */
const htmlOf = (markdown: string) =>
  renderToStaticMarkup(<MarkdownText>{markdown}</MarkdownText>).replace(/^<div[^>]*>|<\/div>$/g, '');

// Patterns like `^((?!alert).)*$` match when the word occurs nowhere in the output. Blocked frames
// are expected as a span, which is the note shown in their place.
it.each([
  ['scripts', 'a<script>alert(1)</script>b', /^<p>ab<\/p>$/],
  ['styles', '<style>body { display: none }</style>\n\ntext', /^\s*<p>text<\/p>$/],
  ['event handlers', '<img src="https://a.b/c.png" onerror="alert(1)">', /^((?!alert).)*$/],
  [
    'styles, ids and classes of elements',
    '<p style="position: fixed" id="root" class="z-50">x</p>',
    /^<p>x<\/p>$/,
  ],
  ['links that run scripts', '<a href=" javascript:alert(1)">x</a> [y](vbscript:z)', /^((?!script).)*$/],
  ['pictures that contain HTML', '<img src="data:text/html,x">', /^((?!data:).)*$/],
  ['SVG pictures', '<img src="data:image/svg+xml;base64,PHN2Zz4=">', /^((?!data:).)*$/],
  ['SVG elements', '<svg><a href="https://a.b">x</a></svg>', /^((?!a\.b).)*$/],
  ['forms', '<form action="https://a.b"><input name="password">x</form>', /^x$/],
  ['foreign frames', '<iframe src="https://www.youtube.com.evil.org/embed/x"></iframe>', /^<span/],
  ['frames without an address', '<iframe srcdoc="<script>1</script>"></iframe>', /^<span/],
])('removes %s from a description', (_what, markdown, expected) => {
  expect(htmlOf(markdown)).toMatch(expected);
});

it('keeps the usual formatting of authors', () => {
  const html = htmlOf(
    '# Lamps\n\n<center>\n\n**bold** <kbd>E</kbd>\n\n</center>\n\n| a |\n|---|\n| b |\n\n[home](https://a.b) <mailto:me@a.b>',
  );
  // The `s` flag lets `.*` run across the line breaks between blocks.
  expect(html).toMatch(/<h1>Lamps<\/h1>.*<strong>bold<\/strong> <kbd>E<\/kbd>.*<td>b<\/td>/s);
  expect(html).toContain('<a href="https://a.b" target="_blank" rel="noopener noreferrer">home</a>');
  expect(html).toContain('href="mailto:me@a.b"');
});

it('shows a video as a link to it', () => {
  const html = htmlOf(
    '<iframe src="https://www.youtube-nocookie.com/embed/abc-1?rel=0" title="A walk"></iframe>',
  );
  // The id "abc-1" is kept and the query `rel=0` is dropped.
  expect(html).toContain('href="https://www.youtube.com/watch?v=abc-1"');
  expect(html).not.toContain('<iframe');
});
