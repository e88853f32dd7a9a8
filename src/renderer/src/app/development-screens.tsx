import { lazy, useEffect } from 'react';
import { useNavigate } from 'react-router';

/** The page with every component in every state. A production build holds neither the page nor the way to it. */
export const ComponentsPage =
  import.meta.env.MODE === 'production'
    ? undefined
    : lazy(async () => ({
        default: (await import('../components/app/gallery/ComponentsPage')).ComponentsPage,
      }));

export const COMPONENTS_PATH = '/components';

/** Players never see the way there: `location.hash = 'components'` in the console of the browser's tools. */
export function useDevelopmentScreens(): void {
  const navigate = useNavigate();
  useEffect(() => {
    if (!ComponentsPage) return;
    const follow = () => location.hash === '#components' && navigate(COMPONENTS_PATH);
    addEventListener('hashchange', follow);
    return () => removeEventListener('hashchange', follow);
  }, [navigate]);
}
