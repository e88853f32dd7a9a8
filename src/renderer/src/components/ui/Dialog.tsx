import { X } from 'lucide-react';
import { Dialog as Radix } from 'radix-ui';
import { type ReactNode, useRef } from 'react';
import { cx } from '../../lib/cx';
import { useTranslation } from '../../locales/useTranslation';
import { IconButton } from './IconButton';
import { ScrollArea } from './ScrollArea';

const WIDTHS = { small: 'max-w-sm', normal: 'max-w-lg', large: 'max-w-3xl' } as const;

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly title: string;
  readonly description?: ReactNode;
  readonly width?: keyof typeof WIDTHS;
  /** Buttons, the main one last. A note may stand before them. */
  readonly footer?: ReactNode;
  readonly children?: ReactNode;
}

/** A question or a task in front of everything else. Escape, the cross and a click beside it close it. */
export function Dialog(props: Props) {
  const { open, onOpenChange, title, description, width = 'normal', footer, children } = props;
  const { t } = useTranslation('common');
  const focusedBefore = useRef<Element>(null);
  return (
    <Radix.Root open={open} onOpenChange={onOpenChange}>
      <Radix.Portal>
        <Radix.Overlay className="fixed inset-0 z-40 grid animate-appear place-items-center bg-[oklch(0_0_0/55%)] p-5 data-[state=closed]:animate-vanish">
          <Radix.Content
            {...(description ? {} : { 'aria-describedby': undefined })}
            // The library gives the focus back to a trigger of its own, and these dialogs have none.
            onOpenAutoFocus={() => {
              focusedBefore.current = document.activeElement;
            }}
            onCloseAutoFocus={(event) => {
              event.preventDefault();
              if (focusedBefore.current instanceof HTMLElement) focusedBefore.current.focus();
            }}
            onPointerDownOutside={(event) => {
              // Toasts lie over the dialog and can be used without closing it.
              if (event.target instanceof Element && event.target.closest('[data-sonner-toast]'))
                event.preventDefault();
            }}
            className={cx(
              'relative flex max-h-[calc(100vh-2.5rem)] w-full flex-col rounded-xl border border-line-strong bg-card shadow-card outline-none data-[state=closed]:animate-vanish',
              WIDTHS[width],
            )}
          >
            <header className="flex flex-col gap-1 py-4 pr-14 pl-5">
              <Radix.Title className="text-base font-semibold">{title}</Radix.Title>
              {description && <Radix.Description className="text-muted">{description}</Radix.Description>}
            </header>
            {children && (
              <ScrollArea className="min-h-0">
                <div className="px-5 pt-1 pb-5">{children}</div>
              </ScrollArea>
            )}
            {footer && (
              <footer className="flex items-center justify-end gap-2 border-t px-5 py-3">{footer}</footer>
            )}
            {/* Last, so that the focus first goes to what the dialog asks. */}
            <div className="absolute top-3 right-3">
              <Radix.Close asChild>
                <IconButton label={t('common.close')}>
                  <X />
                </IconButton>
              </Radix.Close>
            </div>
          </Radix.Content>
        </Radix.Overlay>
      </Radix.Portal>
    </Radix.Root>
  );
}
