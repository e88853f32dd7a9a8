import { useEffect } from 'react';
import { create } from 'zustand';
import type { VersionChoice } from '#shared/rules/loader-versions';
import type { ServerType } from '#shared/types/server-record';
import { host } from '../../../../lib/host';
import { type ProgramSource, type ProgramVersion, VERSION_SOURCES } from './sources';

/** A list of versions. The previous entries stay while the list reloads. */
interface VersionList<Entry> {
  readonly entries?: readonly Entry[];
  /** Why the last request failed. */
  readonly problem?: unknown;
}

export interface ProgramList extends ProgramSource {
  readonly list: VersionList<ProgramVersion>;
}

export interface VersionLists {
  readonly games: VersionList<VersionChoice>;
  /** The programs for the chosen game version. */
  readonly programs: readonly ProgramList[];
}

/** By name. Each game version has its own entry, so that a late answer cannot overwrite another one's. */
const useKnownLists = create<Readonly<Record<string, VersionList<unknown>>>>()(() => ({}));
const underWay = new Set<string>();

async function ask(name: string, load: () => Promise<readonly unknown[]>): Promise<void> {
  if (underWay.has(name)) return;
  underWay.add(name);
  const { entries } = useKnownLists.getState()[name] ?? {};
  useKnownLists.setState({ [name]: { entries } });
  try {
    useKnownLists.setState({ [name]: { entries: await load() } });
  } catch (problem) {
    useKnownLists.setState({ [name]: { entries, problem } });
  } finally {
    underWay.delete(name);
  }
}

const nameOf = ({ field, perGame }: ProgramSource, game: string) => (perGame ? `${field} ${game}` : field);

/** Requests all versions of a server type for a game version. */
export function requestVersions(serverType: ServerType, game: string | undefined): void {
  const source = VERSION_SOURCES[serverType];
  if (!source) return;
  void ask(serverType, source.games);
  for (const program of source.programs) {
    if (game || !program.perGame) void ask(nameOf(program, game ?? ''), () => program.load(game ?? ''));
  }
}

const UNKNOWN = {};

/** The available versions, as far as they were requested. */
export function useKnownVersions(serverType: ServerType, game: string | undefined): VersionLists {
  const lists = useKnownLists();
  const listOf = <Entry>(name: string) => (lists[name] ?? UNKNOWN) as VersionList<Entry>;
  return {
    games: listOf(serverType),
    programs: (VERSION_SOURCES[serverType]?.programs ?? []).map((program) => ({
      ...program,
      list: listOf(nameOf(program, game ?? '')),
    })),
  };
}

/** The same, but also requests them when the component mounts and for each version. */
export function useVersionLists(serverType: ServerType, game: string | undefined): VersionLists {
  useEffect(() => requestVersions(serverType, game), [serverType, game]);
  return useKnownVersions(serverType, game);
}

/** The game versions that Geyser supports, if known. */
export function useGeyserVersions(): string | undefined {
  const { entries } = useKnownLists((lists) => lists.geyser ?? UNKNOWN) as VersionList<string | undefined>;
  useEffect(() => {
    void ask('geyser', async () => {
      const answer = await host().getGeyserCompatibility();
      if (!answer.success) throw answer;
      return [answer.data.java.supported];
    });
  }, []);
  return entries?.[0];
}
