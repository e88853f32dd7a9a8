import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react';
import { type CSSProperties, type FocusEvent, type MouseEvent, useEffect, useRef } from 'react';
import { Toaster as Sonner } from 'sonner';
import { useTranslation } from '../../locales/useTranslation';
import { Spinner } from './Spinner';
import { CONTROLS, useToastPlace } from './useToastPlace';

const ICON = 'size-4 shrink-0';

/** How long a resting pointer keeps the toasts below it. */
const RESTING_POINTER_MS = 2000;

/** The library keeps all toasts until the pointer leaves them, but sometimes misses that event. */
function releaseToasts(toaster: Element): void {
  for (const list of toaster.querySelectorAll('[data-sonner-toaster]')) {
    list.dispatchEvent(new window.MouseEvent('mouseout', { bubbles: true }));
  }
}

/** A toast may appear below a resting pointer. After a while the pointer no longer counts as hovering. */
function useRestingPointer() {
  const rest = useRef<number>(undefined);
  return ({ currentTarget }: MouseEvent) => {
    window.clearTimeout(rest.current);
    rest.current = window.setTimeout(() => releaseToasts(currentTarget), RESTING_POINTER_MS);
  };
}

/** Toasts also stay while they have the focus, which the user moves there with Alt+T. */
const onBlur = ({ currentTarget, relatedTarget }: FocusEvent) => {
  if (!currentTarget.contains(relatedTarget)) releaseToasts(currentTarget);
};

/**
 * A toast under the pointer fades and lets clicks through when it covers a control that the user may want.
 */
function letClicksThrough({ clientX: x, clientY: y }: PointerEvent): void {
  const isOver = (element: Element) => {
    const { left, right, top, bottom } = element.getBoundingClientRect();
    return x >= left && x <= right && y >= top && y <= bottom;
  };
  for (const toast of document.querySelectorAll('[data-sonner-toast]')) {
    const isOnText = isOver(toast) && ![...toast.querySelectorAll('button')].some(isOver);
    const coversControl = () =>
      document
        .elementsFromPoint(x, y)
        .find((element) => !element.closest('[data-sonner-toast]'))
        ?.closest(CONTROLS) != null;
    toast.toggleAttribute('data-gives-way', isOnText && coversControl());
  }
}

/** Wide and flat toasts fit between the controls. */
const SIZE = { '--width': '416px' } as CSSProperties;

/** Shows the toasts of "sonner" where they cover the least. */
export function Toaster() {
  const { t } = useTranslation('common');
  const { place, isExpanded } = useToastPlace();
  const onPointerMove = useRestingPointer();
  useEffect(() => {
    document.addEventListener('pointermove', letClicksThrough);
    return () => document.removeEventListener('pointermove', letClicksThrough);
  }, []);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the handlers only observe the pointer
    // biome-ignore lint/a11y/useKeyWithMouseEvents: only a resting pointer needs this handler
    <div className="contents" onMouseOver={onPointerMove} onMouseMove={onPointerMove} onBlur={onBlur}>
      <Sonner
        // Changing the position would make the library create all toasts again and restart their timers.
        position="bottom-right"
        className={place.edge === 'top' ? 'toasts-at-top' : undefined}
        style={SIZE}
        swipeDirections={[place.edge, 'right']}
        expand={isExpanded}
        gap={8}
        offset={{ top: place.distance, right: place.right, bottom: place.distance }}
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
            // Toasts can contain long names chosen by other users.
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
