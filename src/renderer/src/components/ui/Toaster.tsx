import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react';
import { type MouseEvent, useRef, useSyncExternalStore } from 'react';
import { useLocation } from 'react-router';
import { Toaster as Sonner } from 'sonner';
import { cx } from '../../lib/cx';
import { ROUTES } from '../../lib/routes';
import { useTranslation } from '../../locales/useTranslation';
import { Spinner } from './Spinner';

const ICON = 'size-4 shrink-0';

/** In a dashboard, one may be writing to the server. */
const ABOVE_COMMAND_LINE = 88;

const HAVE_BUTTONS_BELOW: readonly string[] = [ROUTES.serverStartup, ROUTES.setup];

/** So long, a pointer that does not move keeps the toasts below it. */
const REST_MS = 2000;

const isDialogOpen = () => document.querySelector('[data-dialog]') !== null;

/** Dialogs are put into the page itself, beside everything else. */
function followDialogs(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange);
  observer.observe(document.body, { childList: true });
  return () => observer.disconnect();
}

/**
 * The library lets no toast go while the pointer is over one, even where the toast has come under a pointer that was
 * there before. After a while of rest, it is told that the pointer has left.
 */
function useRestingPointer() {
  const rest = useRef<number>(undefined);
  return ({ currentTarget }: MouseEvent) => {
    window.clearTimeout(rest.current);
    rest.current = window.setTimeout(() => {
      // The toast itself may be gone by now, and nobody has told of that either.
      for (const list of currentTarget.querySelectorAll('[data-sonner-toaster]')) {
        list.dispatchEvent(new window.MouseEvent('mouseout', { bubbles: true }));
      }
    }, REST_MS);
  };
}

/** Shows what `toast` of "sonner" is told, from anywhere in the window, where it covers no button that leads on. */
export function Toaster() {
  const { t } = useTranslation('common');
  const { pathname } = useLocation();
  const isInDialog = useSyncExternalStore(followDialogs, isDialogOpen);
  const onPointer = useRestingPointer();
  const isAtTop = isInDialog || HAVE_BUTTONS_BELOW.includes(pathname);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: nothing is done here, the pointer is only followed
    // biome-ignore lint/a11y/useKeyWithMouseEvents: the focus does not keep toasts
    <div className="contents" onMouseOver={onPointer} onMouseMove={onPointer}>
      <Sonner
        // For another position, the library would make all toasts anew, with their whole time.
        position="bottom-right"
        // Dialogs have their buttons below and their cross at the top right.
        className={cx(isAtTop && 'toasts-at-top', isInDialog && 'toasts-in-dialog')}
        swipeDirections={isInDialog ? ['top'] : [isAtTop ? 'top' : 'bottom', 'right']}
        // One below the other, they would cover what a dialog says.
        expand={!isInDialog}
        gap={8}
        offset={{
          top: isInDialog ? 8 : 20,
          right: 'var(--beside-friends, 20px)',
          bottom:
            pathname === ROUTES.dashboard && !isInDialog ? ABOVE_COMMAND_LINE : 'var(--above-friends, 20px)',
        }}
        closeButton
        containerAriaLabel={t('common.notifications')}
        icons={{
          success: <CircleCheck className={`${ICON} text-online`} aria-hidden />,
          info: <Info className={`${ICON} text-accent`} aria-hidden />,
          warning: <TriangleAlert className={`${ICON} text-starting`} aria-hidden />,
          error: <CircleAlert className={`${ICON} text-danger`} aria-hidden />,
          loading: <Spinner className="text-accent" />,
          close: <X className="size-4" aria-hidden />,
        }}
        toastOptions={{
          unstyled: true,
          closeButtonAriaLabel: t('common.close'),
          classNames: {
            toast:
              'flex w-(--width) items-start gap-3 rounded-xl border border-line-strong bg-card p-3.5 pr-11 shadow-card',
            icon: 'relative mt-0.5 size-4 shrink-0',
            content: 'flex min-w-0 flex-1 flex-col',
            // Names in them come from others, and may be long.
            title: 'line-clamp-3 font-medium wrap-anywhere',
            description: 'line-clamp-10 text-xs wrap-anywhere text-muted selectable',
            closeButton:
              'absolute top-2.5 right-2.5 grid size-7 place-items-center rounded-lg text-muted hover:bg-raised hover:text-text',
            actionButton:
              'h-7 shrink-0 self-center rounded-lg bg-accent-soft px-2.5 text-xs font-medium text-accent hover:bg-accent/22',
            cancelButton:
              'h-7 shrink-0 self-center rounded-lg bg-raised px-2.5 text-xs font-medium hover:bg-raised-hover',
          },
        }}
      />
    </div>
  );
}
