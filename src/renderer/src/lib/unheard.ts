import { createElement, Fragment, type ReactNode } from 'react';

/** A text whose second part changes often: screen readers leave that out. */
export const withUnheard = (text: string, often: string): ReactNode =>
  createElement(Fragment, null, text, createElement('span', { 'aria-hidden': true }, often));
