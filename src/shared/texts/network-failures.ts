/** Reasons why the computer has no internet connection. */
export const NETWORK_FAILURES = {
  namePointsInside:
    'Domain "{{host}}" resolved to private/local address ({{address}}). Try changing your DNS to {{resolver}}.',
  nameBlocked: 'Your DNS server is blocking "{{host}}". Try changing your DNS to {{resolver}}.',
  noNames: 'Unable to resolve domain names. Check your Wi-Fi or Ethernet connection.',
  connectionsBlocked:
    'Network connection was actively rejected. Antivirus or firewall software may be blocking requests.',
  connectionOdd: 'Public gateway returned an unexpected status code.',
  connectionSlow: 'Network requests are timing out. High latency or packet loss detected.',
  noConnection: 'Could not establish connection to the internet.',
} as const;
