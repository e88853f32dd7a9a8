import { useEffect } from 'react';
import { create } from 'zustand';
import type { VersionChoice } from '#shared/rules/loader-versions';
import type { ServerType } from '#shared/types/server-record';
import { host } from '../../../../lib/host';
import { type ProgramSource, type ProgramVersion, VERSION_SOURCES } from './sources';

/** What is known of a list. While it is fetched anew, what was known before stays. */
interface VersionList<Entry> {
  readonly entries?: readonly Entry[];
  /** Why nobody answered when it was last asked for. */
  readonly problem?: unknown;
}

export interface ProgramList extends ProgramSource {
  readonly list: VersionList<ProgramVersion>;
}

export interface VersionLists {
  readonly games: VersionList<VersionChoice>;
  /** Of the chosen version of the game. */
  readonly programs: readonly ProgramList[];
}

/** By name. Each answer has a place of its own: one that comes late never stands where another version's belongs. */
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

/** Asks for everything that a kind of server has to offer for a version of the game. */
export function askForVersions(serverType: ServerType, game: string | undefined): void {
  const source = VERSION_SOURCES[serverType];
  if (!source) return;
  void ask(serverType, source.games);
  for (const program of source.programs) {
    if (game || !program.perGame) void ask(nameOf(program, game ?? ''), () => program.load(game ?? ''));
  }
}

const UNKNOWN = {};

/** The versions among which there is a choice, as far as somebody has asked for them. */
export function useKnownVersions(serverType: ServerType, game: string | undefined): VersionLists {
  const known = useKnownLists();
  const listOf = <Entry>(name: string) => (known[name] ?? UNKNOWN) as VersionList<Entry>;
  return {
    games: listOf(serverType),
    programs: (VERSION_SOURCES[serverType]?.programs ?? []).map((program) => ({
      ...program,
      list: listOf(nameOf(program, game ?? '')),
    })),
  };
}

/** The same; they are asked for when the screen appears and with each version. */
export function useVersionLists(serverType: ServerType, game: string | undefined): VersionLists {
  useEffect(() => askForVersions(serverType, game), [serverType, game]);
  return useKnownVersions(serverType, game);
}

/** Which versions Bedrock players can join, as far as somebody says so. */
export function useGeyserVersions(): string | undefined {
  const { entries } = useKnownLists((known) => known.geyser ?? UNKNOWN) as VersionList<string | undefined>;
  useEffect(() => {
    void ask('geyser', async () => {
      const answer = await host().getGeyserCompatibility();
      if (!answer.success) throw answer;
      return [answer.data.java.supported];
    });
  }, []);
  return entries?.[0];
}
