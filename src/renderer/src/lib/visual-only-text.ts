import { createElement, Fragment, type ReactNode } from 'react';

/** A text whose second part changes often and is hidden from screen readers. */
export const withVisualOnlyText = (text: string, changing: string): ReactNode =>
  createElement(Fragment, null, text, createElement('span', { 'aria-hidden': true }, changing));
