import { findJavaCompatibility, runsWithJavaFrom } from '#shared/rules/java-compatibility';
import type { StoredServer } from '#shared/types/server-record';
import { getRequiredJavaMajor } from '../versions';

/** The major versions of Java that support a server, oldest first; undefined if unknown. */
export async function javasFor({
  serverType,
  version,
}: Pick<StoredServer, 'serverType' | 'version'>): Promise<readonly number[] | undefined> {
  if (!version || serverType === 'bedrock') return undefined;
  const known = findJavaCompatibility(version, serverType);
  if (known) return known.works_with;
  const oldest = await getRequiredJavaMajor(version);
  return oldest === undefined ? undefined : runsWithJavaFrom(oldest).works_with;
}
