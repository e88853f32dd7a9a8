/*
 * Draws a column of buttons, one for each entry of a fixed table, and keeps the highlighted one in
 * step with a scrolling element owned by the parent. Control runs both ways: a click scrolls that
 * element to a section, and a scroll listener works out which section is being read. The two meet
 * in a remembered scroll offset, which keeps the listener from overruling a click. The table also
 * names the draft keys behind each section, from which the dot for unsaved changes follows.
 */
import {
  AppWindow,
  Folder,
  Gamepad2,
  Info,
  Languages,
  type LucideIcon,
  Network,
  Palette,
  RefreshCw,
  ShieldCheck,
} from 'lucide-react';
import { type RefObject, useEffect, useRef, useState } from 'react';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { ChangedDot } from '../../ui/ChangedDot';
import type { AppSettings, SettingsDraft } from './settings-draft';

interface Entry {
  readonly section: string;
  readonly title: string;
  readonly icon: LucideIcon;
  /** The settings in this section that need the save button. */
  readonly settings: readonly (keyof AppSettings)[];
}

/**
 * The order must match that of the sections on the page, because the scroll listener takes the
 * last entry that has passed the reading line. `as const` keeps the section names as literals for
 * the union type below, while `satisfies` still checks the setting keys. An empty `settings` list
 * never shows a dot, since `isChanged` without keys is false.
 */
const ENTRIES = [
  {
    section: 'behavior',
    title: 'appBehavior.title',
    icon: AppWindow,
    settings: ['closeBehavior', 'openOnStartup'],
  },
  {
    section: 'updates',
    title: 'updateChannel.automaticUpdates',
    icon: RefreshCw,
    settings: ['autoUpdatesEnabled', 'updateChannel'],
  },
  { section: 'theme', title: 'theme.title', icon: Palette, settings: ['theme'] },
  { section: 'language', title: 'common.language', icon: Languages, settings: [] },
  {
    section: 'directory',
    title: 'defaultDirectories.title',
    icon: Folder,
    settings: ['defaultServerDirectory'],
  },
  { section: 'playit', title: 'playit.title', icon: Network, settings: [] },
  {
    section: 'discord',
    title: 'discord.title',
    icon: Gamepad2,
    settings: ['discordPresenceEnabled', 'discordShowServers', 'discordShowSiteLink'],
  },
  { section: 'privacy', title: 'privacy.title', icon: ShieldCheck, settings: ['analyticsEnabled'] },
  { section: 'about', title: 'about.title', icon: Info, settings: [] },
] as const satisfies readonly Entry[];

export type SettingsSection = (typeof ENTRIES)[number]['section'];

const elementOf = (list: HTMLElement, section: string) =>
  list.querySelector<HTMLElement>(`[data-section="${section}"]`);

/** The section at this distance below the upper edge counts as the current one. */
const READING_LINE = 96;

interface Props {
  readonly draft: SettingsDraft;
  /** The scrolling element. Each section in it has a `data-section` attribute. */
  readonly list: RefObject<HTMLDivElement | null>;
}

/** Links to the sections. Marks the current section and those with unsaved changes. */
export function SettingsIndex({ draft, list }: Props) {
  const { t } = useTranslation('settings');
  const [current, setCurrent] = useState<SettingsSection>('behavior');
  /**
   * The last sections cannot scroll to the top, so the clicked one counts as current until the user scrolls.
   */
  const clickedOffset = useRef<number>(undefined);

  useEffect(() => {
    const element = list.current;
    if (!element) return;
    const follow = () => {
      // The scroll event of a jump arrives after `go` has stored the offset, so an equal offset
      // means that the click still decides. Any other offset ends that.
      if (clickedOffset.current === element.scrollTop) return;
      clickedOffset.current = undefined;
      const top = element.getBoundingClientRect().top + READING_LINE;
      // With the element's top at 100 the line lies at 196. Sections with tops at 40, 180 and 300
      // leave the first two, and the second becomes current. A section that is not on the page is
      // skipped.
      const passed = ENTRIES.filter(({ section }) => {
        const target = elementOf(element, section);
        return target && target.getBoundingClientRect().top <= top;
      });
      // `scrollTop` can be fractional, so one pixel of slack is allowed: 599.5 + 400 still counts
      // as the end of 1000.
      const isAtEnd = element.scrollTop + element.clientHeight >= element.scrollHeight - 1;
      setCurrent((isAtEnd ? ENTRIES : passed).at(-1)?.section ?? 'behavior');
    };
    element.addEventListener('scroll', follow, { passive: true });
    return () => element.removeEventListener('scroll', follow);
  }, [list]);

  const go = (section: SettingsSection) => {
    const element = list.current;
    if (!element) return;
    elementOf(element, section)?.scrollIntoView({ block: 'start' });
    // Read after the jump, because the browser stops at the end of the content and the offset
    // reached may differ from the section's own.
    clickedOffset.current = element.scrollTop;
    setCurrent(section);
  };

  return (
    <nav aria-label={t('dialog.title')} className="flex flex-col gap-0.5">
      {ENTRIES.map(({ section, title, icon: Icon, settings }) => (
        <button
          key={section}
          type="button"
          aria-current={section === current || undefined}
          onClick={() => go(section)}
          className={cx(
            'flex min-h-8 items-center gap-2.5 rounded-lg px-2.5 py-1.5 text-left font-medium transition-colors',
            section === current ? 'bg-accent-soft text-accent' : 'text-muted hover:bg-raised hover:text-text',
          )}
        >
          <Icon aria-hidden className="size-4 shrink-0" />
          <span className="min-w-0 flex-1 wrap-anywhere">{t(title)}</span>
          {draft.isChanged(...settings) && <ChangedDot />}
        </button>
      ))}
    </nav>
  );
}
