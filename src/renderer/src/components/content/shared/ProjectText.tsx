import { Suspense } from 'react';
import { loadLater } from '../../../lib/load-later';
import { Skeleton } from '../../ui/Skeleton';

const MarkdownText = loadLater(async () => (await import('./MarkdownText')).MarkdownText);

/** What an author writes about a project, as Markdown. The code that reads it comes when there is something to read. */
export const ProjectText = ({ children }: { readonly children: string }) => (
  <Suspense
    fallback={
      <div className="flex flex-col gap-2 py-1">
        {['w-full', 'w-11/12', 'w-full', 'w-2/3'].map((width, line) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines of nothing.
          <Skeleton key={line} className={`h-3 ${width}`} />
        ))}
      </div>
    }
  >
    <MarkdownText>{children}</MarkdownText>
  </Suspense>
);
