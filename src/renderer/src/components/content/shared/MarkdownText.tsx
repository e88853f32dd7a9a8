/*
 * Turns an author's Markdown, with HTML mixed in, into React elements. The text passes through the
 * plugins in a fixed order: embedded HTML is first parsed into nodes, then filtered by the allowed
 * list, and what remains is drawn by the component table. The parsing has to come first, since the
 * filter works on elements and not on raw text. Links, pictures, frames and tables get their own
 * rendering; other elements are styled through the wrapper's classes.
 */
import { Play } from 'lucide-react';
import { type ComponentProps, useState } from 'react';
import Markdown, { type Components } from 'react-markdown';
import rehypeRaw from 'rehype-raw';
import rehypeSanitize from 'rehype-sanitize';
import remarkGfm from 'remark-gfm';
import { useTranslation } from '../../../locales/useTranslation';
import { HARMLESS_HTML, harmlessAddress, videoIn } from './harmless-html';

/** An iframe would run a foreign page inside this window, so videos open in the browser instead. */
function Video({ src, title }: { readonly src?: string; readonly title?: string }) {
  const { t } = useTranslation('setup');
  const video = videoIn(src);
  if (!video) return <span className="block text-muted">{t('setup.modpackDetails.blockedIframe')}</span>;
  return (
    <a
      href={`https://www.youtube.com/watch?v=${video}`}
      target="_blank"
      rel="noopener noreferrer"
      aria-label={title || 'YouTube'}
      // A background image shows no broken icon if it does not load.
      style={{ backgroundImage: `url("https://i.ytimg.com/vi/${video}/hqdefault.jpg")` }}
      className="relative grid aspect-video w-full place-items-center rounded-lg bg-art-deep bg-cover bg-center"
    >
      <span className="grid size-12 place-items-center rounded-full bg-accent text-on-accent">
        <Play aria-hidden className="size-5" />
      </span>
    </a>
  );
}

/** The host loads no SVG pictures. Authors use them for badges, whose alternative text says the same. */
function Picture({ alt = '', ...shown }: ComponentProps<'img'>) {
  // Kept per picture, so one failure does not touch the others. With an empty alternative text, a
  // broken picture leaves nothing behind.
  const [isBroken, setIsBroken] = useState(false);
  return isBroken ? alt : <img {...shown} alt={alt} loading="lazy" onError={() => setIsBroken(true)} />;
}

/**
 * Each entry takes the named properties and passes on no others, so extras such as the syntax node
 * from react-markdown do not end up in the page.
 */
const COMPONENTS: Components = {
  a: ({ href, title, children }) => (
    <a href={href} title={title} target="_blank" rel="noopener noreferrer">
      {children}
    </a>
  ),
  img: ({ src, alt, title, width, height }) => <Picture {...{ src, alt, title, width, height }} />,
  iframe: ({ src, title }) => <Video src={src} title={title} />,
  table: ({ children }) => (
    <div className="overflow-x-auto">
      <table>{children}</table>
    </div>
  ),
};

/**
 * Styles are set from the wrapper because the elements from the Markdown carry no classes. The
 * video link is the exception: its class `relative` keeps it out of the link colour and underline.
 */
const LOOK = [
  'selectable flex min-w-0 flex-col gap-3 wrap-anywhere [&_p]:whitespace-pre-line',
  '[&_:is(h1,h2,h3,h4,h5,h6)]:mt-2 [&_:is(h1,h2,h3,h4,h5,h6)]:font-semibold [&_:is(h1,h2)]:text-base',
  '[&_a[href]:not(.relative)]:text-accent [&_a[href]:not(.relative)]:underline',
  '[&_:is(ul,ol)]:pl-5 [&_ul]:list-disc [&_ol]:list-decimal',
  '[&_p>img]:inline-block [&_p>img]:h-auto [&_p>img]:max-w-full [&_p>img]:rounded-md',
  '[&_:is(code,kbd)]:rounded [&_:is(code,kbd)]:bg-raised [&_:is(code,kbd)]:px-1 [&_:is(code,kbd)]:font-mono [&_:is(code,kbd)]:text-xs',
  '[&_pre]:overflow-x-auto [&_pre]:rounded-lg [&_pre]:bg-raised [&_pre]:p-3',
  '[&_blockquote]:border-l-2 [&_blockquote]:pl-3 [&_blockquote]:text-muted',
  '[&_:is(th,td)]:border [&_:is(th,td)]:px-2 [&_:is(th,td)]:py-1 [&_summary]:cursor-pointer',
].join(' ');

/** A project description written by its author in Markdown, including harmless HTML. */
export const MarkdownText = ({ children }: { readonly children: string }) => (
  <div className={LOOK}>
    <Markdown
      remarkPlugins={[remarkGfm]}
      rehypePlugins={[rehypeRaw, [rehypeSanitize, HARMLESS_HTML]]}
      components={COMPONENTS}
      urlTransform={harmlessAddress}
    >
      {children}
    </Markdown>
  </div>
);
