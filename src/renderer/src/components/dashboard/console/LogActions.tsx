/*
 * Renders the console's buttons for searching, copying and downloading. It keeps no state:
 * everything is read from and done through the `console` prop, which hides the global of that name
 * here.
 */
import { Copy, Download, Search } from 'lucide-react';
import { useTranslation } from '../../../locales/useTranslation';
import { IconButton } from '../../ui/IconButton';
import type { Console } from './useConsole';

/** What can be done with the lines that are shown. */
export function LogActions({ console }: { readonly console: Console }) {
  const { t } = useTranslation('dashboard');
  // An empty text means that the search is open with nothing typed yet; only undefined means
  // closed.
  const isSearching = console.search !== undefined;
  return (
    <>
      <IconButton
        label={t('aria.search')}
        aria-pressed={isSearching}
        onClick={() => (isSearching ? console.closeSearch() : console.setSearch(''))}
      >
        <Search />
      </IconButton>
      <IconButton
        label={t('logs.copyLogsTitle')}
        disabled={console.isEmpty}
        onClick={() => void console.copy()}
      >
        <Copy />
      </IconButton>
      <IconButton label={t('logs.downloadLogTitle')} disabled={console.isEmpty} onClick={console.download}>
        <Download />
      </IconButton>
    </>
  );
}
