import { useEffect, useRef, useState } from 'react';
import { useStableCallback } from './useStableCallback';

const DEBOUNCE_MS = 600;

/**
 * A stored value that the user changes by typing: the field shows each change at once, and the value is
 * stored when the user pauses or leaves.
 */
export function useDebouncedValue<Value>(
  stored: Value,
  store: (value: Value) => Promise<unknown>,
): readonly [Value, (value: Value) => void] {
  const [draft, setDraft] = useState<{ readonly value: Value }>();
  const waiting = useRef<{ readonly value: Value; readonly timer: ReturnType<typeof setTimeout> }>(undefined);
  const save = useStableCallback(async () => {
    if (!waiting.current) return;
    const { value, timer } = waiting.current;
    clearTimeout(timer);
    waiting.current = undefined;
    await store(value);
    if (!waiting.current) setDraft(undefined);
  });
  useEffect(() => () => void save(), [save]);
  const change = (value: Value) => {
    clearTimeout(waiting.current?.timer);
    waiting.current = { value, timer: setTimeout(() => void save(), DEBOUNCE_MS) };
    setDraft({ value });
  };
  return [draft ? draft.value : stored, change];
}
