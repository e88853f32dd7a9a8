import type { NetworkDiagnosis } from '#shared/types/contract/network/reachability';

/** The results of the network check as plain text, for support. */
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
