import { Tooltip as Radix, Slot } from 'radix-ui';
import { type AriaAttributes, type ReactElement, type ReactNode, useState } from 'react';
import { useLayer } from './layer-context';

interface Props {
  /** Without a text there is no tooltip. */
  readonly text: ReactNode;
  readonly side?: 'top' | 'right' | 'bottom' | 'left';
  /** Also opens on a click, for elements that have no other action. */
  readonly opensOnPress?: boolean;
  /** One focusable element. */
  readonly children: ReactElement<AriaAttributes>;
}

interface DescribedProps extends Slot.SlotProps {
  readonly byTooltip: boolean;
}

/** Passes the trigger's properties on to the element, the reference to the tooltip only if it is wanted. */
const Described = ({ byTooltip, 'aria-describedby': tooltip, ...rest }: DescribedProps) => (
  <Slot.Root {...rest} aria-describedby={byTooltip ? tooltip : undefined} />
);

export function Tooltip({ text, side = 'top', opensOnPress, children }: Props) {
  const layer = useLayer();
  const [isOpen, setIsOpen] = useState(false);
  const { 'aria-label': name, 'aria-description': description } = children.props;
  // The tooltip's text would replace the element's own description.
  const hasOwnDescription = text === name || description !== undefined;
  return (
    <Radix.Root open={isOpen && Boolean(text)} onOpenChange={setIsOpen}>
      <Radix.Trigger
        asChild
        // Only keyboard users need the tooltip on focus. A closing dialog, menu or window also returns the
        // focus, but then the event names no previous element.
        onFocus={(event) => {
          const isKeyboardMove =
            event.relatedTarget !== null && event.currentTarget.matches(':focus-visible');
          if (!isKeyboardMove) event.preventDefault();
        }}
        onClick={(event) => {
          if (!opensOnPress) return;
          event.preventDefault(); // the library would close the tooltip
          setIsOpen(true);
        }}
      >
        <Described byTooltip={!hasOwnDescription}>{children}</Described>
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          side={side}
          sideOffset={6}
          collisionPadding={8}
          // Only the topmost layer receives Escape, and the user wants to close the dialog, not just its
          // tooltip.
          onEscapeKeyDown={() => layer?.close()}
          className="z-50 max-w-72 animate-appear rounded-lg border border-line-strong bg-raised px-2.5 py-1.5 text-xs shadow-card"
        >
          {text}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
