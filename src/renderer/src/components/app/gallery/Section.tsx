/*
 * Provides the frame for the gallery: Section puts a heading and an optional note above a Card,
 * and Line sets a row of variants inside it.
 */
import type { ReactNode } from 'react';
import { Card } from '../../ui/Card';

interface Props {
  readonly title: string;
  /**
   * Without a note, or with an empty one, no paragraph is rendered.
   */
  readonly note?: string;
  readonly children: ReactNode;
}

export function Section({ title, note, children }: Props) {
  return (
    <section aria-label={title}>
      <h2 className="text-base font-semibold">{title}</h2>
      {note && <p className="text-muted">{note}</p>}
      <Card className="mt-3 flex flex-col gap-4 p-4">{children}</Card>
    </section>
  );
}

/** Variants of a component side by side, after their common label. */
export function Line({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  // The label keeps a fixed width, so that the variants of successive lines start at the same
  // edge. The min-w-0 lets the right side shrink and wrap instead of overflowing.
  return (
    <div className="flex items-start gap-4">
      <span className="flex h-8 w-20 shrink-0 items-center text-xs text-muted">{label}</span>
      <div className="flex min-h-8 min-w-0 flex-1 flex-wrap items-center gap-x-3 gap-y-2">{children}</div>
    </div>
  );
}
