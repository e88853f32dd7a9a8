/*
 * Calls onHeld once the button has been held down for a full second, by pointer or by key. The
 * events only switch isHeld; an effect starts the timer when it becomes true and clears it when it
 * becomes false or the button disappears.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Tooltip } from '../../ui/Tooltip';

/**
 * The class duration-1000 below fades the button in over the same time, so change both together.
 */
const HOLD_MS = 1000;

/**
 * Replaces Next while there is an objection. A short click does nothing; holding the button overrules the
 * objection.
 */
export function HoldToContinue({ onHeld }: { readonly onHeld: () => void }) {
  const { t } = useTranslation('setup');
  const [isHeld, setIsHeld] = useState(false);
  // Keeps the latest callback, so that a render during the hold neither restarts the timer nor
  // leaves it with an outdated function.
  const newest = useRef(onHeld);
  useEffect(() => {
    newest.current = onHeld;
  });
  useEffect(() => {
    if (!isHeld) return;
    const timer = setTimeout(() => newest.current(), HOLD_MS);
    return () => clearTimeout(timer);
  }, [isHeld]);
  const onKey = (event: KeyboardEvent) => {
    // A held key repeats keydown, but setting true again changes nothing, so the timer runs on.
    if (event.key === 'Enter' || event.key === ' ') setIsHeld(event.type === 'keydown');
  };
  const release = () => setIsHeld(false);
  return (
    <Tooltip
      text={
        <>
          <strong className="block">{t('setup.world.javaCompatibilityError')}</strong>
          {t('setup.wizard.javaCompatibilityPressHold')}
        </>
      }
    >
      <Button
        variant="main"
        aria-label={t('setup.wizard.bypassJavaCompatibilityAria')}
        onPointerDown={(event) => setIsHeld(event.button === 0)}
        onPointerUp={release}
        onPointerLeave={release}
        onPointerCancel={release}
        onKeyDown={onKey}
        onKeyUp={onKey}
        onBlur={release}
        className={cx('min-w-24 transition-opacity', isHeld ? 'duration-1000' : 'opacity-45')}
      >
        {t('setup.wizard.next')}
      </Button>
    </Tooltip>
  );
}
