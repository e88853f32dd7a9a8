/*
 * Shows a grid of pictures and remembers which addresses failed, so that their tiles stay as empty
 * boxes and the others do not move.
 */
import { useState } from 'react';
import { useTranslation } from '../../../locales/useTranslation';

/**
 * `url` is also the React key and the mark of a failed picture, so it should be unique within a
 * gallery.
 */
export interface GalleryPicture {
  readonly url: string;
  readonly title?: string;
}

/** Pictures of a project. Each has its space reserved, which stays empty if the picture does not load. */
export function Gallery({ pictures }: { readonly pictures: readonly GalleryPicture[] }) {
  const { t } = useTranslation('setup');
  // Updated through a function, so that several pictures failing together are all kept.
  const [broken, setBroken] = useState<readonly string[]>([]);
  return (
    <ul className="grid grid-cols-[repeat(auto-fill,minmax(13rem,1fr))] gap-2">
      {pictures.map(({ url, title }, index) => (
        <li key={url} title={title} className="aspect-video overflow-hidden rounded-lg bg-raised">
          {!broken.includes(url) && (
            <img
              src={url}
              alt={title || t('setup.modpackDetails.screenshotAlt', { index: index + 1 })}
              loading="lazy"
              decoding="async"
              draggable={false}
              onError={() => setBroken((urls) => [...urls, url])}
              className="size-full object-cover"
            />
          )}
        </li>
      ))}
    </ul>
  );
}
