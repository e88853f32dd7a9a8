import { createContext, useContext } from 'react';

/** The dialog or panel that surrounds a component. */
interface Layer {
  readonly close: () => void;
  /** Lists inside a dialog are rendered into its element, because scrolling is blocked outside it. */
  readonly element: HTMLElement | null;
}

export const LayerContext = createContext<Layer | null>(null);

export const useLayer = (): Layer | null => useContext(LayerContext);
