export const enDashboard = {
  'dashboard.localServers.theOceanIs': 'The ocean is ',
  'dashboard.localServers.lonelyWord': 'lonely...',
  'dashboard.localServers.settleIn': 'No servers here yet. Settle in while the sea is calm.',
} as const;
