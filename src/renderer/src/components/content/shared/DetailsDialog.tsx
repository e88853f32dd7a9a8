/*
 * Draws the dialog for one project in two stages: at once from the search result, then in full
 * when the caller passes the loaded details. The header, description and facts each read the same
 * two values, so they fill in together when the details arrive. The component loads nothing and
 * keeps no state of its own; opening, retrying, the version list and the footer belong to the
 * caller. Facts wait for the details, while the version list is shown without them, so a failed
 * load replaces the description alone.
 */
import { BookOpen, Bug, CalendarDays, Download, ExternalLink, Package, Users } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ContentProject } from '#shared/types/content';
import { cx } from '../../../lib/cx';
import { failureText } from '../../../lib/failure-text';
import { formatNumberShort } from '../../../lib/number-text';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { Dialog } from '../../ui/Dialog';
import { FailedState } from '../../ui/FailedState';
import { MarkedIcon } from '../../ui/MarkedIcon';
import { Skeleton } from '../../ui/Skeleton';
import { categoryIcon } from './category-icons';
import { Gallery } from './Gallery';
import { ProjectText } from './ProjectText';
import type { ProjectDetails, ProjectLink } from './project-details';
import { SourceMark } from './SourceMark';

/**
 * Two optional values give three states. Without details and problem the dialog is loading, with
 * details it is complete, and with a problem but no details it shows the failure. If both are set,
 * the details win and the problem stays hidden.
 */
interface Props {
  readonly open: boolean;
  /**
   * The dialog does not close itself: it passes the wish on, and the caller has to change `open`.
   */
  readonly onOpenChange: (open: boolean) => void;
  /** The project as found by the search, available before the details. */
  readonly project: ContentProject;
  /** Undefined while loading. */
  readonly details?: ProjectDetails;
  /** Why the details could not be loaded. */
  readonly problem?: unknown;
  /**
   * Reaches the user through the failure message, so it has no effect once details are present.
   */
  readonly onRetry?: () => void;
  /** The version list with its heading. */
  readonly version: ReactNode;
  /** Makes room for a fourth column in the version list. */
  readonly wide?: boolean;
  readonly footer: ReactNode;
}

/**
 * `satisfies` makes the compiler demand an entry for each kind of link, which lets Facts look one
 * up without a fallback. `as const` keeps the labels as literal strings rather than widening them
 * to `string`.
 */
const LINKS = {
  discord: { label: 'setup.modpackDetails.discord', icon: ExternalLink },
  wiki: { label: 'setup.modpackDetails.wiki', icon: BookOpen },
  issues: { label: 'setup.modpackDetails.issues', icon: Bug },
  support: { label: 'setup.modpackDetails.support', icon: Bug },
  website: { label: 'setup.modpackDetails.website', icon: ExternalLink },
} as const satisfies Readonly<Record<ProjectLink['kind'], object>>;

/** The details of a mod, plugin or modpack on the left, and its versions on the right. */
export function DetailsDialog(props: Props) {
  const { open, onOpenChange, project, details, problem, onRetry, version, wide, footer } = props;
  const { t } = useTranslation('setup');
  // Both come from the search result, so the title does not change when the details arrive. An
  // empty summary is given to the dialog as undefined, not as an empty description.
  const { name, summary } = project;
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      width="wider"
      height={680}
      title={name}
      description={summary || undefined}
      header={<Header project={project} details={details} />}
      footer={footer}
    >
      {/* In a narrow window both columns become one, in another order. */}
      <div
        className={cx(
          'grid items-start gap-x-8 gap-y-6 max-[52rem]:flex max-[52rem]:flex-col max-[52rem]:items-stretch',
          wide ? 'grid-cols-[minmax(0,1fr)_30rem]' : 'grid-cols-[minmax(0,1fr)_25rem]',
        )}
      >
        <div className="flex min-w-0 flex-col gap-6 max-[52rem]:order-2">
          {problem !== undefined && !details ? (
            <FailedState
              title={t('setup.modpack.errorTitle')}
              description={failureText(problem)}
              onRetry={onRetry}
            />
          ) : (
            <Description project={project} details={details} />
          )}
        </div>
        <div className="sticky top-0 flex min-w-0 flex-col gap-6 max-[52rem]:static">
          {version}
          {details && <Facts details={details} />}
        </div>
      </div>
    </Dialog>
  );
}

/**
 * The text block is hidden from screen readers, because the dialog already gets the name and
 * summary as its title and description. The picture has an empty alternative text for the same
 * reason: the name stands beside it.
 */
function Header({ project, details }: Pick<Props, 'project' | 'details'>) {
  const { language } = useTranslation();
  const { name, iconUrl, source, summary } = project;
  // Counts switch to the project inside the details once it is there, so a number may change while
  // the dialog is open. The whole object is swapped, not single fields: if the newer one has no
  // `followers`, the count disappears even if the search result had one. A count of 0 is still
  // shown, as the check below is for undefined.
  const { downloads, followers } = details?.project ?? project;
  return (
    <div className="flex gap-4">
      <MarkedIcon className="size-16">
        {iconUrl ? (
          <img src={iconUrl} alt="" draggable={false} className="object-cover" />
        ) : (
          <Package aria-hidden />
        )}
      </MarkedIcon>
      <div aria-hidden className="min-w-0 flex-1">
        <div className="flex flex-wrap items-center gap-x-3 text-xs text-muted tabular-nums [&_svg]:size-3.5 *:flex *:items-center *:gap-1.5">
          <span className="max-w-full min-w-0 text-xl font-semibold text-text">
            <span className="truncate">{name}</span>
            <SourceMark source={source} />
          </span>
          <span>
            <Download aria-hidden />
            {formatNumberShort(downloads, language)}
          </span>
          {followers !== undefined && (
            <span>
              <Users aria-hidden />
              {formatNumberShort(followers, language)}
            </span>
          )}
          {details?.updatedAt && (
            <span>
              <CalendarDays aria-hidden />
              {new Date(details.updatedAt).toLocaleDateString(language)}
            </span>
          )}
        </div>
        <p title={summary} className="line-clamp-2 min-h-10 text-muted">
          {summary}
        </p>
      </div>
    </div>
  );
}

/**
 * Takes a plain string, so callers pass text that is already translated.
 */
const Heading = ({ children }: { readonly children: string }) => (
  <h3 className="mb-2 text-xs font-medium text-muted">{children}</h3>
);

/**
 * Chooses between placeholder, formatted body and plain text, in that order. Until the details
 * arrive the placeholder is shown even if a summary is known, so that text does not appear first
 * and then get replaced. The gallery follows separately and is left out when there are no
 * pictures.
 */
function Description({ project, details }: Pick<Props, 'project' | 'details'>) {
  const { t } = useTranslation('setup');
  // Stands in for a missing body. A CurseForge project falls back to its summary, and if that is
  // empty too, the section with its heading is left out. A Modrinth project gets an empty string
  // here, so its section remains and says that there is no detailed description.
  const plain = project.source === 'curseforge' ? project.summary : '';
  return (
    <>
      {(details?.body || plain || project.source === 'modrinth') && (
        <section>
          <Heading>{t('setup.modpackDetails.description')}</Heading>
          {!details ? (
            <div aria-busy className="flex flex-col gap-2 py-1">
              <Skeleton className="h-3 w-full" />
              <Skeleton className="h-3 w-11/12" />
              <Skeleton className="h-3 w-2/3" />
            </div>
          ) : details.body ? (
            <ProjectText>{details.body}</ProjectText>
          ) : (
            <p className="selectable whitespace-pre-line">
              {plain || t('setup.modpackDetails.noDetailedDescription')}
            </p>
          )}
        </section>
      )}
      {details && details.pictures.length > 0 && (
        <section>
          <Heading>{t('setup.modpackDetails.gallery')}</Heading>
          <Gallery pictures={details.pictures} />
        </section>
      )}
    </>
  );
}

/**
 * Renders up to two sections and drops each one whose list is empty, so no heading stands alone.
 */
function Facts({ details: { categories, links } }: { readonly details: ProjectDetails }) {
  const { t } = useTranslation('setup');
  return (
    <>
      {categories.length > 0 && (
        <section>
          <Heading>{t('setup.modpackDetails.categories')}</Heading>
          <ul className="flex flex-wrap gap-1.5">
            {categories.map((category) => {
              // Undefined for a category without an icon, in which case the badge holds just the
              // text. The lookup ignores case and hyphens, so "Kitchen-Sink" finds the entry
              // "kitchen sink", but the badge shows the category as it was received.
              const Icon = categoryIcon(category);
              return (
                <li key={category}>
                  <Badge className="capitalize">
                    {Icon && <Icon aria-hidden />}
                    {category}
                  </Badge>
                </li>
              );
            })}
          </ul>
        </section>
      )}
      {links.length > 0 && (
        <section>
          <Heading>{t('setup.modpackDetails.links')}</Heading>
          <ul className="flex flex-wrap gap-2">
            {links.map(({ kind, url }) => {
              // The icon is renamed with a capital letter because JSX reads a lowercase tag as an
              // HTML element. `kind` is also the key of the list item, so each kind should occur
              // once per project.
              const { label, icon: Icon } = LINKS[kind];
              return (
                <li key={kind}>
                  <a
                    href={url}
                    target="_blank"
                    rel="noopener noreferrer"
                    title={url}
                    className="inline-flex h-8 items-center gap-2 rounded-lg bg-raised px-3 font-medium transition-colors hover:bg-raised-hover"
                  >
                    <Icon aria-hidden className="size-4" />
                    {t(label)}
                  </a>
                </li>
              );
            })}
          </ul>
        </section>
      )}
    </>
  );
}
