import { Tooltip as Radix } from 'radix-ui';
import { type ReactElement, type ReactNode, useState } from 'react';
import { useLayer } from './layer-context';

interface Props {
  /** Without one, there is no tooltip. */
  readonly text: ReactNode;
  readonly side?: 'top' | 'right' | 'bottom' | 'left';
  /** A press shows it too; it does nothing else. */
  readonly opensOnPress?: boolean;
  /** One element that takes the pointer and the focus. */
  readonly children: ReactElement;
}

export function Tooltip({ text, side = 'top', opensOnPress, children }: Props) {
  const layer = useLayer();
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Radix.Root open={isOpen && Boolean(text)} onOpenChange={setIsOpen}>
      <Radix.Trigger
        asChild
        // Only somebody who comes by keyboard wants the tooltip. A dialog, menu or window that closes gives the focus
        // back by itself: it comes from no other element then.
        onFocus={(event) => {
          const isWalk = event.relatedTarget !== null && event.currentTarget.matches(':focus-visible');
          if (!isWalk) event.preventDefault();
        }}
        onClick={(event) => {
          if (!opensOnPress) return;
          event.preventDefault(); // the library would close it
          setIsOpen(true);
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
