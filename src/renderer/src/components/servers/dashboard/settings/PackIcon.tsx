/*
 * Shows a picture only if it has a source that `isSafePicture` accepts; otherwise an icon of the
 * same size takes its place, so rows keep their alignment.
 */
import { Package, Upload } from 'lucide-react';
import { isSafePicture } from '../../../ui/safe-picture';

interface Props {
  readonly source?: string;
  readonly isMissing?: boolean;
}

/** The picture of a resource pack, or a placeholder icon. */
export function PackIcon({ source, isMissing }: Props) {
  // `isMissing` affects just the placeholder; an accepted source wins over it.
  const Icon = isMissing ? Upload : Package;
  return source && isSafePicture(source) ? (
    <img src={source} alt="" className="size-8 shrink-0 rounded-md [image-rendering:pixelated]" />
  ) : (
    <span aria-hidden className="grid size-8 shrink-0 place-items-center rounded-md bg-raised">
      <Icon className="size-4 text-muted" />
    </span>
  );
}
