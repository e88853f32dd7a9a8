import { isDeepStrictEqual } from 'node:util';
import { abortable, throwIfAborted, timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { isModpackRow, keyOf } from '#shared/rules/installed-content';
import type { RequiredModRow } from '#shared/types/server-record';
import { updateServerInList } from '../../servers/list';
import { fetchCfFiles, getCfModFilesMerged } from '../catalogues';
import { findContentServer } from './server';

/*
 * A CurseForge modpack has one file for the server and one for players. Some records contain only one of them, or a
 * file id instead of a version.
 */

type Rows = readonly RequiredModRow[];

const fileIdOf = ({ fileID, versionId }: RequiredModRow): number => Number(fileID || versionId) || 0;

const packsIn = (rows: Rows): Rows =>
  rows.filter((row) => isModpackRow(row) && keyOf(row).source === 'curseforge');

const parts = (rows: Rows) => {
  const packs = packsIn(rows);
  const client = packs.find(({ modScope }) => modScope === 'client');
  const server = packs.find(({ modScope }) => modScope === 'server') ?? packs.find((row) => row !== client);
  return { client, server };
};

/** The modpack without a known file for players, if any. */
function packWithoutClientFile(rows: Rows): { projectId: number; serverFile: number } | undefined {
  const { client, server } = parts(rows);
  if (!server) return undefined;
  const [projectId, serverFile] = [Number(server.projectId || server.id) || 0, fileIdOf(server)];
  const isKnown = client && ![0, serverFile].includes(fileIdOf(client));
  return projectId > 0 && serverFile > 0 && !isKnown ? { projectId, serverFile } : undefined;
}

const ofFile = (id: number) => ({ fileID: String(id), versionId: String(id), modVersion: String(id) });

function withClientFile(rows: Rows, clientFile: number): Rows {
  const { client, server } = parts(rows);
  return rows.flatMap((row): RequiredModRow[] => {
    if (row === client) return [{ ...row, ...ofFile(clientFile) }];
    if (client || row !== server) return [row];
    return [
      { ...row, modScope: 'server', ...ofFile(fileIdOf(row)) },
      { ...row, modScope: 'client', ...ofFile(clientFile) },
    ];
  });
}

const looksLikeCurseForgeFileIdString = (text: string): boolean => /^\d{5,}$/.test(text.trim());

const isNameless = ({ versionNumber = '' }: RequiredModRow): boolean =>
  versionNumber.trim() === '' || looksLikeCurseForgeFileIdString(versionNumber);

/** Finds the modpack file for players; undefined if it is already in the record or does not exist. */
async function findClientFile(rows: Rows): Promise<number | undefined> {
  const pack = packWithoutClientFile(rows);
  if (!pack) return undefined;
  const files = await getCfModFilesMerged(pack.projectId, {});
  return files.find(
    ({ id, serverPackFileId, isServerPack }) =>
      serverPackFileId === pack.serverFile && !isServerPack && id !== pack.serverFile,
  )?.id;
}

/** How long to wait for CurseForge, because the result is useful without it. */
const TIMEOUT_MS = 15_000;

/** Returns undefined if CurseForge fails or takes too long. */
export async function withinTimeLimit<Found>(lookup: Promise<Found>): Promise<Found | undefined> {
  try {
    return await abortable(lookup, timeLimit(TIMEOUT_MS));
  } catch (error) {
    console.warn('[Mods] The entries of the modpack could not be completed:', messageOf(error));
    return undefined;
  }
}

interface PlayersMods {
  readonly requiredMods: Rows;
  /** Why it is unknown whether the modpack has a file for players. */
  readonly lookupFailure?: unknown;
}

/** The mods for players, with the modpack file for players if the record contains only the server file. */
export async function alignRequiredModsCfClientPack(rows: Rows, signal: AbortSignal): Promise<PlayersMods> {
  try {
    const clientFile = await abortable(findClientFile(rows), timeLimit(TIMEOUT_MS, signal));
    return { requiredMods: clientFile ? withClientFile(rows, clientFile) : rows };
  } catch (cause) {
    throwIfAborted(signal);
    const lookupFailure = knownFailureOf(cause)
      ? cause
      : new FailureError('serviceSilent', { service: 'CurseForge' }, { cause });
    return { requiredMods: rows, lookupFailure };
  }
}

/** Adds missing modpack files to the record. Changes nothing if CurseForge is unreachable. */
export async function completePackRows(serverId: string): Promise<void> {
  const { required_mods = [] } = (await findContentServer(serverId)).record;
  const clientFile = await findClientFile(required_mods);
  const fileIds = [...packsIn(required_mods).filter(isNameless).map(fileIdOf), clientFile ?? 0].filter(
    Boolean,
  );
  const files = fileIds.length > 0 ? await fetchCfFiles(fileIds) : new Map();
  const complete = (rows: Rows): Rows =>
    (clientFile && packWithoutClientFile(rows) ? withClientFile(rows, clientFile) : rows).map((row) => {
      const name = isModpackRow(row) && isNameless(row) ? files.get(fileIdOf(row))?.name.trim() : undefined;
      return name ? { ...row, versionNumber: name } : row;
    });
  if (isDeepStrictEqual(complete(required_mods), required_mods)) return;
  await updateServerInList(serverId, ({ required_mods: now = [] }) => ({ required_mods: complete(now) }));
}
