/*
 * Answers the window's requests about Modrinth: searches, project and author details, version
 * lists and the dependencies of a mod. A handler first checks the fields it needs, so a bad
 * request ends before Modrinth is asked, and then passes the work to the search, client or
 * dependency functions. A version list is read page by page, and each page with new versions goes
 * to the window at once as progress. That handler turns errors into a refusal value, while the
 * others let them reach handlePlain.
 */
import { refusalOf } from '#node/failure';
import { catalogueVersion } from '#shared/rules/catalogue-records';
import type { ModrinthProject, ModrinthVersion } from '#shared/types/contract/content/modrinth';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain, sendToWindow } from '../../../channels';
import { chosenFileOf, resolveDependencies } from './dependencies';
import { fetchVersions, modrinthCatalogue, VERSIONS_PER_PAGE } from './modrinth';
import { modrinthGet, pathSegment } from './modrinth-client';
import { searchModrinth, searchModrinthMods } from './modrinth-search';
import { modrinthRowOf } from './rows';

/** Throws for an invalid field in a request of the window. */
function check(isRight: boolean, field: string): void {
  if (!isRight) throw new Error(`Invalid ${field}`);
}

interface Page {
  readonly query?: unknown;
  readonly index?: unknown;
  readonly offset?: unknown;
  readonly limit?: unknown;
}

const isText = (value: unknown): value is string => typeof value === 'string';
/**
 * Text made only of spaces counts as empty, so it cannot become a path segment that names no
 * project or author.
 */
const isFilled = (value: unknown): value is string => isText(value) && value.trim() !== '';

/**
 * An empty query is valid and lists projects by the other criteria; an absent one is refused.
 */
const checkQuery = ({ query }: Page) => check(isText(query) && query.length <= 128, 'query');

/**
 * NaN is refused too, because its comparisons are false. The index may be any text, since only its
 * type is checked here.
 */
function checkPage({ index, offset, limit }: Page): void {
  check(isText(index), 'index');
  check(typeof offset === 'number' && offset >= 0, 'offset');
  check(typeof limit === 'number' && limit >= 1 && limit <= 100, 'limit');
}

/**
 * An absent list becomes an empty one, which later means no filter: [" Fabric ", ""] gives
 * ["Fabric"].
 */
const cleaned = (names: readonly string[] = []) =>
  names.map((name) => String(name).trim()).filter((name) => name !== '');

/** Reads all versions of a project. Modrinth sometimes ignores the paging parameters. */
async function listVersions(
  project: string,
  filter: { readonly loaders?: readonly string[]; readonly game_versions?: readonly string[] },
  onPage: (pageVersions: readonly ModrinthVersion[], loaded: number) => void,
): Promise<readonly ModrinthVersion[]> {
  // Keyed by id, so a version that arrives twice is kept once, in the order of its first arrival.
  const versions = new Map<string, ModrinthVersion>();
  for (let offset = 0; ; offset += VERSIONS_PER_PAGE) {
    const page = await fetchVersions(project, filter, offset);
    const added = page.filter(({ id }) => !versions.has(id));
    for (const version of added) versions.set(version.id, version);
    // The window gets only the versions that are new, together with the total so far.
    if (added.length > 0) onPage(added, versions.size);
    // A project with 230 versions ends at its third page, which has 30. If the offset is ignored,
    // the second page repeats the first, adds nothing and ends the loop, which would otherwise run
    // forever. If the limit is ignored and all 230 arrive at once, the length differs from 100 and
    // the first page is the last.
    if (added.length === 0 || page.length !== VERSIONS_PER_PAGE) return [...versions.values()];
  }
}

export function registerModrinthHandlers(): void {
  handlePlain(IPC_CHANNELS.MODRINTH_SEARCH, async (_event, request) => {
    checkQuery(request);
    check(Array.isArray(request.facets), 'facets');
    checkPage(request);
    return { data: await searchModrinth(request, request.facets) };
  });

  handlePlain(IPC_CHANNELS.MODRINTH_SEARCH_MODS, async (_event, request) => {
    checkQuery(request);
    check(isText(request.mcVersion), 'mcVersion');
    check(isText(request.loader), 'loader');
    checkPage(request);
    return { data: await searchModrinthMods(request) };
  });

  handlePlain(IPC_CHANNELS.MODRINTH_PROJECT_DETAILS, async (_event, request) => {
    check(isFilled(request?.projectIdOrSlug), 'projectIdOrSlug');
    const data = await modrinthGet(`project/${pathSegment(request.projectIdOrSlug)}`);
    return { data: data as ModrinthProject };
  });

  handlePlain(IPC_CHANNELS.GET_AUTHOR_DETAILS, async (_event, author) => {
    check(isFilled(author), 'author id or username');
    const data = await modrinthGet(`user/${pathSegment(author)}`);
    return { data: data as { readonly username: string } };
  });

  handle(IPC_CHANNELS.MODRINTH_PROJECT_VERSIONS, async ({ window }, projectIdOrSlug, options) => {
    // The check stands inside the try, so an invalid id is answered in the same form as a failed
    // request.
    try {
      check(isFilled(projectIdOrSlug), 'projectIdOrSlug');
      const filter = {
        loaders: cleaned(options?.loaders).map((loader) => loader.toLowerCase()),
        game_versions: cleaned(options?.game_versions).map(catalogueVersion),
      };
      return await listVersions(projectIdOrSlug, filter, (pageVersions, loaded) =>
        sendToWindow(window, IPC_CHANNELS.MODRINTH_PROJECT_VERSIONS_LOAD_PROGRESS, {
          projectIdOrSlug,
          pageVersions,
          loaded,
        }),
      );
    } catch (error) {
      return refusalOf(error);
    }
  });

  handlePlain(IPC_CHANNELS.RESOLVE_MOD_DEPENDENCIES, async (_event, { versionId, mcVersion, loader }) => {
    check(isFilled(versionId), 'versionId');
    const root = await chosenFileOf(modrinthCatalogue, versionId, 'Could not load root version');
    // An empty game version means no restriction, because modrinthCatalogue.choose then sends no
    // version filter. A blank loader falls back to fabric, and " Forge " becomes "forge".
    const fit = {
      gameVersion: isText(mcVersion) ? mcVersion : '',
      loader: isFilled(loader) ? loader.trim().toLowerCase() : 'fabric',
    };
    // The needed files become rows for the window under the name deps; the other results are
    // passed on unchanged.
    const { needed, ...others } = await resolveDependencies(modrinthCatalogue, root, fit);
    return { deps: needed.map((one) => modrinthRowOf(one, fit.loader)), ...others };
  });
}
