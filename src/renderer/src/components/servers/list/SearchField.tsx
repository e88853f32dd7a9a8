/*
 * A controlled input whose text lives in the server list's store, not in the component. Escape,
 * the clear button and a second press of the shortcut all end the search through the same
 * function. Each change is first compared with the hidden word, which is never stored as a query.
 */
import { Search, X } from 'lucide-react';
import { type KeyboardEvent, useRef } from 'react';
import { toast } from 'sonner';
import { useRegisterShortcut } from '../../../hooks/useRegisterShortcut';
import { formatShortcutForPlatform } from '../../../lib/platform';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerListUIStore } from '../../../stores/useServerListUIStore';
import { IconButton } from '../../ui/IconButton';
import { Input } from '../../ui/Input';
import { useTheme } from '../../ui/theme/ThemeProvider';

/** Typing this word switches to a hidden theme. */
const HIDDEN_THEME_WORD = 'tavelk';

/** Searches servers by name. `onLeave` moves the focus down to the cards. */
export function SearchField({ onLeave }: { readonly onLeave: () => void }) {
  const { t } = useTranslation('dashboard');
  const { setTheme } = useTheme();
  const { searchQuery, setSearchQuery } = useServerListUIStore();
  const input = useRef<HTMLInputElement>(null);

  // Giving up the focus matters as well as clearing: the shortcut below decides by focus whether
  // to start or end a search.
  const end = () => {
    setSearchQuery('');
    input.current?.blur();
  };
  useRegisterShortcut('server-list.search', () => {
    // Selecting the existing text lets the next typed character replace it.
    if (document.activeElement === input.current) end();
    else input.current?.select();
  });

  const change = (text: string) => {
    // Case and outer spaces don't count, so " Tavelk " matches, but "tavelk 2" is an ordinary
    // search.
    const isHiddenWord = text.trim().toLowerCase() === HIDDEN_THEME_WORD;
    setSearchQuery(isHiddenWord ? '' : text);
    if (!isHiddenWord) return;
    setTheme('catppuccin-mocha');
    toast.success(t('localServers.catppuccinUnlocked'));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape') end();
    if (event.key !== 'ArrowDown') return;
    // Stops the key's default action, such as moving the caret, before the focus goes to the
    // cards.
    event.preventDefault();
    onLeave();
  };

  const placeholder = t('localServers.searchPlaceholder', { shortcut: formatShortcutForPlatform('Ctrl+F') });
  return (
    <Input
      ref={input}
      icon={<Search aria-hidden />}
      aria-label={placeholder}
      placeholder={placeholder}
      value={searchQuery}
      onChange={(event) => change(event.target.value)}
      onKeyDown={onKeyDown}
      end={
        searchQuery && (
          <IconButton label={t('localServers.closeSearch')} size="small" onClick={end} className="-mr-2">
            <X />
          </IconButton>
        )
      }
      className="max-w-64 min-w-24"
    />
  );
}
