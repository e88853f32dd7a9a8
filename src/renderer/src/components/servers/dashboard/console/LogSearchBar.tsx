/*
 * Renders the search field for a log, while its text and the reference to the input live in the
 * console object. Typing goes to setSearch, and both Escape and the close button call closeSearch,
 * so the parent decides when the field disappears.
 */
import { Search, X } from 'lucide-react';
import { type KeyboardEvent, useEffect } from 'react';
import { formatShortcutForPlatform } from '../../../../lib/platform';
import { useTranslation } from '../../../../locales/useTranslation';
import { IconButton } from '../../../ui/IconButton';
import { Input } from '../../../ui/Input';
import type { Console } from './useConsole';

/** The search field of the log. It gets the focus when it appears. */
export function LogSearchBar({ console }: { readonly console: Console }) {
  const { t } = useTranslation('dashboard');
  // An undefined search means that the search is closed. The empty default keeps the input
  // controlled in that case.
  const { search = '', searchInput, setSearch, closeSearch } = console;
  // Runs on mount, so text left in the field is selected and typing replaces it.
  useEffect(() => searchInput.current?.select(), [searchInput]);

  const placeholder = t('logs.searchPlaceholder', { shortcut: formatShortcutForPlatform('Ctrl+F') });
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape') closeSearch();
  };
  return (
    <div className="order-last min-w-52 flex-1 basis-52">
      <Input
        ref={searchInput}
        icon={<Search aria-hidden />}
        end={
          <IconButton size="small" label={t('logs.closeSearch')} onClick={closeSearch} className="-mr-2">
            <X />
          </IconButton>
        }
        aria-label={placeholder}
        placeholder={placeholder}
        value={search}
        onChange={(event) => setSearch(event.target.value)}
        onKeyDown={onKeyDown}
      />
    </div>
  );
}
