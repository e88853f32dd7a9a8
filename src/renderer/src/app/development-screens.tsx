import { lazy } from 'react';

/** The page with every component in every state. A production build holds neither the page nor the way to it. */
export const ComponentsPage =
  import.meta.env.MODE === 'production'
    ? undefined
    : lazy(async () => ({
        default: (await import('../components/app/gallery/ComponentsPage')).ComponentsPage,
      }));

export const COMPONENTS_PATH = '/components';
