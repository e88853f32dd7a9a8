import { lazy, useEffect } from 'react';
import { useNavigate } from 'react-router';

/** The page with every component in every state. Production builds contain neither the page nor its route. */
export const ComponentsPage =
  import.meta.env.MODE === 'production'
    ? undefined
    : lazy(async () => ({
        default: (await import('../components/app/gallery/ComponentsPage')).ComponentsPage,
      }));

export const COMPONENTS_PATH = '/components';

/** To open the page, set `location.hash = 'components'` in the browser's developer tools. */
export function useDevelopmentScreens(): void {
  const navigate = useNavigate();
  useEffect(() => {
    if (!ComponentsPage) return;
    const follow = () => location.hash === '#components' && navigate(COMPONENTS_PATH);
    addEventListener('hashchange', follow);
    return () => removeEventListener('hashchange', follow);
  }, [navigate]);
}
