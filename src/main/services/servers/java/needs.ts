import {
  findJavaCompatibility,
  type JavaCompatibilityInfo,
  runsWithJavaFrom,
} from '#shared/rules/java-compatibility';
import { editionOf } from '#shared/rules/server-kinds';
import type { StoredServer } from '#shared/types/server-record';
import { getRequiredJavaMajor } from '../versions';

/** Asks the vendor for versions that are missing in the built-in table, such as previews. Undefined if unknown. */
export async function findJavaNeeds(
  version: string,
  serverType?: string,
): Promise<JavaCompatibilityInfo | undefined> {
  const needs = findJavaCompatibility(version, serverType);
  if (needs) return needs;
  const oldest = await getRequiredJavaMajor(version);
  return oldest === undefined ? undefined : runsWithJavaFrom(oldest);
}

/** The major versions of Java that support a server, oldest first; undefined if unknown. */
export async function javasFor({
  serverType,
  version,
}: Pick<StoredServer, 'serverType' | 'version'>): Promise<readonly number[] | undefined> {
  if (!version || editionOf(serverType) === 'bedrock') return undefined;
  return (await findJavaNeeds(version, serverType))?.works_with;
}
