import { X } from 'lucide-react';
import { Dialog as Radix } from 'radix-ui';
import { type ReactNode, useId, useState } from 'react';
import { cx } from '../../lib/cx';
import { restoreFocus } from '../../lib/keep-focus';
import { useTranslation } from '../../locales/useTranslation';
import { Button } from './Button';
import { LayerContext } from './layer-context';
import { ScrollArea } from './ScrollArea';

/** 384, 512, 580, 768, 920, 1040 and 1160 pixels. */
const WIDTHS = {
  small: 'max-w-96',
  normal: 'max-w-lg',
  medium: 'max-w-145',
  large: 'max-w-3xl',
  wide: 'max-w-230',
  wider: 'max-w-260',
  widest: 'max-w-290',
} as const;

const CONTROLS = 'a[href], button, input:not([aria-hidden]), select, textarea';
const MAX_CONTROLS = 2;

/**
 * A question offers a choice of answers and little else to operate. Screen readers read it out as a whole, and other
 * dialogs part by part.
 */
function asksQuestion(content: HTMLElement): boolean {
  const answers = content.closest('[role=dialog]')?.querySelectorAll(':scope > footer > button') ?? [];
  return answers.length > 1 && content.querySelectorAll(CONTROLS).length <= MAX_CONTROLS;
}

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  /** Replaces closing, while Escape should first close something inside the dialog. */
  readonly onEscape?: () => void;
  /** Has no close button. The caller also ignores `onOpenChange`, so that only the dialog's own buttons close it. */
  readonly isPersistent?: boolean;
  readonly title: string;
  readonly description?: ReactNode;
  readonly width?: keyof typeof WIDTHS;
  /** A fixed height in pixels for changing content, limited by the height of the window. */
  readonly height?: number;
  /** Shown on top over the full width; hidden in very low windows. */
  readonly picture?: ReactNode;
  /** A column on the left, such as an index; hidden in narrow windows. */
  readonly side?: ReactNode;
  /** Replaces the visible title and description, which are then only for screen readers. */
  readonly header?: ReactNode;
  /** Buttons, the main one last. */
  readonly footer?: ReactNode;
  /** Shown at the other end of the footer. */
  readonly footerNote?: ReactNode;
  /** The content fills the height between title and footer, and scrolls its own parts. */
  readonly fills?: boolean;
  readonly children?: ReactNode;
}

/** A modal dialog. Escape, the close button and a click beside it close it. */
export function Dialog(props: Props) {
  const { open, onOpenChange, onEscape, title, description, width = 'normal', height, children } = props;
  const { picture, side, header, footer, footerNote, fills, isPersistent } = props;
  const { t } = useTranslation('common');
  const [element, setElement] = useState<HTMLElement | null>(null);
  const id = useId();
  const [isQuestion, setIsQuestion] = useState(false);
  const checkQuestion = (content: HTMLElement | null) => {
    if (content) setIsQuestion(asksQuestion(content));
  };
  const isDivided = Boolean(side || header);
  const texts = [description && `${id}-description`, isQuestion && `${id}-content`].filter(Boolean);
  return (
    <Radix.Root open={open} onOpenChange={onOpenChange}>
      <Radix.Portal>
        <Radix.Overlay
          data-dialog
          // Only the topmost dialog darkens the background.
          className="fixed inset-0 z-40 grid animate-appear place-items-center bg-[oklch(0_0_0/55%)] p-5 transition-colors has-[~[data-dialog][data-state=open]]:bg-transparent data-[state=closed]:animate-vanish"
        >
          <Radix.Content
            ref={setElement}
            aria-describedby={texts.join(' ') || undefined}
            // The library returns the focus to its own trigger element, which these dialogs do not have.
            onCloseAutoFocus={(event) => {
              event.preventDefault();
              restoreFocus();
            }}
            onEscapeKeyDown={(event) => {
              if (!onEscape) return;
              event.preventDefault();
              onEscape();
            }}
            onPointerDownOutside={(event) => {
              // A click on a toast above the dialog must not close the dialog.
              if (event.target instanceof Element && event.target.closest('[data-sonner-toast]'))
                event.preventDefault();
            }}
            style={{ height }}
            className={cx(
              'relative flex max-h-[calc(100vh-2.5rem)] w-full flex-col rounded-xl border border-line-strong bg-card shadow-card outline-none data-[state=closed]:animate-vanish',
              WIDTHS[width],
            )}
          >
            <LayerContext value={{ close: () => onOpenChange(false), element }}>
              {picture && (
                <div className="shrink-0 overflow-hidden rounded-t-[inherit] [@media(height<30rem)]:hidden">
                  {picture}
                </div>
              )}
              <header
                className={cx(
                  'flex shrink-0 flex-col gap-1',
                  // With a picture, the close button lies on the picture.
                  picture ? 'px-6 pt-5 pb-2 [@media(height<30rem)]:pr-14' : 'py-4 pr-14 pl-5',
                  isDivided && 'border-b',
                )}
              >
                <Radix.Title
                  className={
                    header ? 'sr-only' : cx('font-semibold wrap-anywhere', picture ? 'text-xl' : 'text-base')
                  }
                >
                  {title}
                </Radix.Title>
                {description && (
                  <Radix.Description
                    id={`${id}-description`}
                    className={header ? 'sr-only' : 'text-muted wrap-anywhere'}
                  >
                    {description}
                  </Radix.Description>
                )}
                {header}
              </header>
              <div className="flex min-h-0 flex-1">
                {side && (
                  <ScrollArea className="w-52 shrink-0 border-r max-[52rem]:hidden">
                    <div className="p-3">{side}</div>
                  </ScrollArea>
                )}
                {children && fills && (
                  <div className={cx('flex min-w-0 flex-1 flex-col px-5', isDivided && 'pt-5')}>
                    {children}
                  </div>
                )}
                {children && !fills && (
                  <ScrollArea fade className="min-h-0 flex-1">
                    <div
                      ref={checkQuestion}
                      id={`${id}-content`}
                      className={cx('pb-5', picture ? 'px-6' : 'px-5', isDivided ? 'pt-5' : 'pt-1')}
                    >
                      {children}
                    </div>
                  </ScrollArea>
                )}
              </div>
              {(footer || footerNote) && (
                <footer className="flex shrink-0 items-center justify-end gap-2 border-t px-5 py-3">
                  {footer}
                  {/* After the buttons in the focus order, so that pressing Enter never triggers the secondary action. */}
                  {footerNote && <div className="order-first mr-auto min-w-0">{footerNote}</div>}
                </footer>
              )}
              {/* Last, so that the content gets the focus first. */}
              {!isPersistent && (
                <div className={cx('absolute top-3 right-3 rounded-lg', Boolean(picture) && 'bg-card/60')}>
                  <Radix.Close asChild>
                    <Button square variant="quiet" aria-label={t('common.close')}>
                      <X aria-hidden />
                    </Button>
                  </Radix.Close>
                </div>
              )}
            </LayerContext>
          </Radix.Content>
        </Radix.Overlay>
      </Radix.Portal>
    </Radix.Root>
  );
}
