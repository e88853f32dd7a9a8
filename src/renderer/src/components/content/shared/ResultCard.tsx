/*
 * Maps a search result to the generic project card. It prepares the counts, shortens the version
 * list and translates loader ids to labels, while the card does the drawing. A reason in `locked`
 * overrides the other state: it dims and locks the card, sets the trouble mark and replaces the
 * note.
 */
import { Download, Users } from 'lucide-react';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { ContentProject } from '#shared/types/content';
import { useTranslation } from '../../../locales/useTranslation';
import { Head } from '../../ui/Head';
import { ProjectCard } from '../../ui/ProjectCard';
import { SourceMark } from './SourceMark';

interface Props {
  readonly project: ContentProject;
  readonly size?: 'normal' | 'large';
  readonly mark?: 'chosen' | 'trouble';
  /** What the mark means, if the button's name does not tell. */
  readonly note?: string;
  /** The running work in a word. */
  readonly busy?: string;
  /** The accessible name of the button, if the project's name does not explain the action. */
  readonly label?: string;
  /** Why the card cannot be opened. */
  readonly locked?: string;
  /**
   * Takes no argument, so the caller has to bind the project itself.
   */
  readonly onOpen: () => void;
}

/**
 * Keeps the details short for projects that support dozens of game versions.
 */
const SHOWN_VERSIONS = 3;

/** "1.21.8 1.21.7 1.21.6 +4" */
const versionsText = (versions: readonly string[]): string => {
  // Seven versions give 7 - 3 = 4, so "+4" follows the first three. With three or fewer the result
  // is zero or negative and nothing is added. An empty list gives an empty string, which the
  // card's details filter out.
  const more = versions.length - SHOWN_VERSIONS;
  return [...versions.slice(0, SHOWN_VERSIONS), ...(more > 0 ? [`+${more}`] : [])].join(' ');
};

/** A project in the search results. */
export function ResultCard({ project, size = 'normal', mark, note, busy, label, locked, onOpen }: Props) {
  const { t, language } = useTranslation('dashboard');
  const { name, source, summary, iconUrl, author, downloads, followers, gameVersions, loaders } = project;
  // Large cards show downloads before followers, and the author for Modrinth projects. Normal
  // cards reverse the counts, so that downloads stay last whether or not followers are known.
  const isLarge = size === 'large';
  const downloadCount = (
    <span key="downloads">
      <Download aria-hidden /> {downloads.toLocaleString(language)}{' '}
      <span className="sr-only">{t('dashboard.mods.modSearchDialog.downloads')}</span>
    </span>
  );
  // False when the count is unknown, which React renders as nothing. Zero followers are still
  // shown.
  const followerCount = followers !== undefined && (
    <span key="followers">
      <Users aria-hidden /> {followers.toLocaleString(language)}{' '}
      <span className="sr-only">{t('dashboard.mods.modSearchDialog.followers')}</span>
    </span>
  );
  return (
    <ProjectCard
      size={size}
      name={name}
      icon={iconUrl}
      description={summary}
      source={<SourceMark source={source} />}
      // Aligns the download counts of all cards.
      stats={
        isLarge ? (
          <>
            {downloadCount}
            {followerCount}
            {author && source === 'modrinth' && (
              <span className="ml-auto min-w-0">
                <Head size="small" name={author} className="size-4!" />
                <span className="max-w-28 truncate">{author}</span>
              </span>
            )}
          </>
        ) : (
          <>
            {followerCount}
            {downloadCount}
          </>
        )
      }
      details={[
        versionsText(gameVersions),
        ...loaders.map((loader) => serverKindOf(loader)?.label ?? loader),
      ].filter((detail) => detail !== '')}
      mark={locked ? 'trouble' : mark}
      dim={Boolean(locked)}
      note={locked ?? note}
      busy={busy}
      openLabel={label}
      locked={Boolean(locked)}
      onOpen={onOpen}
    />
  );
}
