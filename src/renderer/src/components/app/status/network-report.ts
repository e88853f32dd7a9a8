import type { NetworkDiagnosis } from '#shared/types/contract/network/reachability';

/** What was found out about the network, as plain text for somebody who is asked for help. */
export const networkReport = (diagnosis: NetworkDiagnosis): string =>
  [
    'VezorIvarive Network Diagnostic:',
    `State: ${diagnosis.state}`,
    `Title: ${diagnosis.title}`,
    `Message: ${diagnosis.message}`,
    `Target Host: ${diagnosis.targetHost || 'N/A'}`,
    `Details: ${diagnosis.details || 'N/A'}`,
    `Resolved IPs: ${diagnosis.resolvedIps?.join(', ') ?? 'None'}`,
    `Timestamp: ${new Date(diagnosis.testedAt).toISOString()}`,
  ].join('\n');
