import { Search, X } from 'lucide-react';
import type { KeyboardEvent, Ref } from 'react';
import { formatShortcutForPlatform } from '../../../../lib/platform';
import { useTranslation } from '../../../../locales/useTranslation';
import { IconButton } from '../../../ui/IconButton';
import { Input } from '../../../ui/Input';

interface Props {
  readonly inputRef: Ref<HTMLInputElement>;
  readonly value: string;
  readonly onChange: (text: string) => void;
  readonly onClose: () => void;
}

export function LogSearchBar({ inputRef, value, onChange, onClose }: Props) {
  const { t } = useTranslation('dashboard');
  const placeholder = t('logs.searchPlaceholder', { shortcut: formatShortcutForPlatform('Ctrl+F') });
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    // It closes the search, and not the full-screen view around it.
    event.preventDefault();
    event.stopPropagation();
    onClose();
  };
  return (
    <Input
      ref={inputRef}
      icon={<Search aria-hidden />}
      end={
        <IconButton size="small" label={t('logs.closeSearch')} onClick={onClose} className="-mr-2">
          <X />
        </IconButton>
      }
      aria-label={placeholder}
      placeholder={placeholder}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={onKeyDown}
    />
  );
}
