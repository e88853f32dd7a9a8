import { ScrollArea as Radix } from 'radix-ui';
import type { ReactNode, Ref } from 'react';
import { cx } from '../../lib/cx';

interface Props {
  /** Sets the size of the area. */
  readonly className?: string;
  /** Fades the last visible rows while there are more below. */
  readonly fade?: boolean;
  readonly viewportRef?: Ref<HTMLDivElement>;
  readonly children: ReactNode;
}

const CONTROLS = 'a[href], button, input, select, textarea, [tabindex]';

/** An area without focusable content gets the focus itself, so that the keyboard can scroll it. */
function takeFocusForText(root: HTMLElement | null) {
  const viewport = root?.querySelector<HTMLElement>('[data-radix-scroll-area-viewport]');
  if (!viewport) return;
  const observer = new ResizeObserver(() => {
    const scrolls =
      viewport.scrollHeight > viewport.clientHeight || viewport.scrollWidth > viewport.clientWidth;
    if (scrolls && !viewport.querySelector(CONTROLS)) viewport.tabIndex = 0;
    // A focused area keeps its tab index, so that the keyboard goes on scrolling it.
    else if (document.activeElement !== viewport) viewport.removeAttribute('tabindex');
  });
  for (const element of [viewport, ...viewport.children]) observer.observe(element);
  return () => observer.disconnect();
}

/** A scroll area whose bars overlay the content, so that nothing moves when they appear. */
export function ScrollArea({ className, fade, viewportRef, children }: Props) {
  return (
    <Radix.Root
      ref={takeFocusForText}
      scrollHideDelay={400}
      className={cx('flex flex-col overflow-hidden', className)}
    >
      <Radix.Viewport
        ref={viewportRef}
        className={cx('min-h-0 w-full flex-1 rounded-[inherit] -outline-offset-2', fade && 'fade-below')}
      >
        {children}
      </Radix.Viewport>
      <ScrollBar orientation="vertical" />
      <ScrollBar orientation="horizontal" />
    </Radix.Root>
  );
}

function ScrollBar({ orientation }: { readonly orientation: 'vertical' | 'horizontal' }) {
  return (
    <Radix.Scrollbar
      orientation={orientation}
      className={cx(
        'flex animate-appear touch-none p-0.5',
        orientation === 'vertical' ? 'w-2.5' : 'h-2.5 flex-col',
      )}
    >
      <Radix.Thumb className="relative flex-1 rounded-full bg-line-strong transition-colors hover:bg-faint" />
    </Radix.Scrollbar>
  );
}
