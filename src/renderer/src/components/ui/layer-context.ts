import { createContext, useContext } from 'react';

/** The dialog or panel around something that opens a further layer. */
interface Layer {
  readonly close: () => void;
  /** Lists that open inside a dialog are put into it: outside of it, nothing scrolls meanwhile. */
  readonly element: HTMLElement | null;
}

export const LayerContext = createContext<Layer | null>(null);

export const useLayer = (): Layer | null => useContext(LayerContext);
