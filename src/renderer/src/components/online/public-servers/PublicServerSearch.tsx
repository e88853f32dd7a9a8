import { Search } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { toast } from 'sonner';
import { useTranslation } from '../../../locales/useTranslation';
import { Input } from '../../ui/Input';
import { useTheme } from '../../ui/theme/ThemeProvider';

/** Typing this word switches to a hidden theme. */
const HIDDEN_THEME_WORD = 'tavelk';

interface Props {
  /** Receives the text when the user presses Enter or leaves the field. */
  readonly onSearch: (text: string) => void;
  /** Moves the focus to the results. */
  readonly onLeave: () => void;
}

/**
 * Searches servers by name and owner. A click on the search icon also searches, because it takes the focus from the
 * field for a moment.
 */
export function PublicServerSearch({ onSearch, onLeave }: Props) {
  const { t } = useTranslation('dashboard');
  const { setTheme } = useTheme();
  const [text, setText] = useState('');
  const change = (typed: string) => {
    const isHiddenWord = typed.trim().toLowerCase() === HIDDEN_THEME_WORD;
    setText(isHiddenWord ? '' : typed);
    if (!isHiddenWord) return;
    setTheme('catppuccin-mocha');
    toast.success(t('localServers.catppuccinUnlocked'));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    onSearch(text.trim());
    onLeave();
  };
  return (
    <Input
      icon={<Search aria-hidden />}
      aria-label={t('publicServers.searchPlaceholder')}
      placeholder={t('publicServers.searchPlaceholder')}
      value={text}
      onChange={(event) => change(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={() => onSearch(text.trim())}
      className="max-w-72"
    />
  );
}
