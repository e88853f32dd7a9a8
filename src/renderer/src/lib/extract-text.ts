/*
 * Collects the text of a React node recursively, reading numbers as text and entering elements
 * through their children.
 */
import { isValidElement, type ReactNode } from 'react';

/** The plain text of rendered content, without pictures. */
export function extractText(content: ReactNode): string {
  if (typeof content === 'string' || typeof content === 'number') return String(content);
  // Empty parts are dropped before joining, so ['a', null, 'b'] gives "a b" with one space.
  if (Array.isArray(content)) return content.map(extractText).filter(Boolean).join(' ');
  return isValidElement<{ children?: ReactNode }>(content) ? extractText(content.props.children) : '';
}
