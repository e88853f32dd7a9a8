/** The celebrations that the window can show. */
type EasterEgg =
  | { readonly type: 'ink-splat' }
  | {
      readonly type: 'birthday';
      /** The age of the application, which the confetti does not show. */
      readonly years: number;
    };

const EASTER_EGG = 'QUORL_EASTER_EGG';

export const triggerEasterEgg = (egg: EasterEgg): void => {
  dispatchEvent(new CustomEvent(EASTER_EGG, { detail: egg }));
};

/** The returned function ends the subscription. */
export function onEasterEgg(celebrate: (type: unknown) => void): () => void {
  const listener = (event: Event) => {
    if (event instanceof CustomEvent) celebrate(event.detail?.type);
  };
  addEventListener(EASTER_EGG, listener);
  return () => removeEventListener(EASTER_EGG, listener);
}
