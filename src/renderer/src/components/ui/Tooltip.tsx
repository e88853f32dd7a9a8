import { Tooltip as Radix } from 'radix-ui';
import type { ReactElement, ReactNode } from 'react';
import { useLayer } from './layer-context';

interface Props {
  readonly text: ReactNode;
  readonly side?: 'top' | 'right' | 'bottom' | 'left';
  /** One element that takes the pointer and the focus. */
  readonly children: ReactElement;
}

export function Tooltip({ text, side = 'top', children }: Props) {
  const layer = useLayer();
  return (
    <Radix.Root>
      <Radix.Trigger
        asChild
        // Only somebody who comes by keyboard wants the tooltip. A dialog, menu or window that closes gives the focus
        // back by itself: it comes from no other element then.
        onFocus={(event) => {
          const isWalk = event.relatedTarget !== null && event.currentTarget.matches(':focus-visible');
          if (!isWalk) event.preventDefault();
        }}
      >
        {children}
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          side={side}
          sideOffset={6}
          collisionPadding={8}
          // Escape reaches the topmost layer only, and whoever presses it wants the dialog closed, not its tooltip.
          onEscapeKeyDown={() => layer?.close()}
          className="z-50 max-w-72 animate-appear rounded-lg border border-line-strong bg-raised px-2.5 py-1.5 text-xs shadow-card"
        >
          {text}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
