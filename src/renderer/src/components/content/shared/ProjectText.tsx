import { Suspense } from 'react';
import { loadLater } from '../../../lib/load-later';
import { Skeleton } from '../../ui/Skeleton';

const MarkdownText = loadLater(async () => (await import('./MarkdownText')).MarkdownText);

/** The author's description, as Markdown. The parser is loaded when it is first needed. */
export const ProjectText = ({ children }: { readonly children: string }) => (
  <Suspense
    fallback={
      <div className="flex flex-col gap-2 py-1">
        {['w-full', 'w-11/12', 'w-full', 'w-2/3'].map((width, line) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the placeholders have no state.
          <Skeleton key={line} className={`h-3 ${width}`} />
        ))}
      </div>
    }
  >
    <MarkdownText>{children}</MarkdownText>
  </Suspense>
);
