import type { GAME_LAUNCH_STAGES } from '#shared/texts/game-launch-stages';
import type { Translated } from '../catalogue';

export const esGameLaunchStages: Translated<typeof GAME_LAUNCH_STAGES> = {
  launchBegins: 'Iniciando Minecraft...',
  syncingClientMods: '[ValidateMods] Sincronizando los mods del cliente…',
  installingClientPack: 'Instalando el modpack: {{name}} ({{count}} archivos)',
  downloadingClientMrpack: '[mrpack] Descargando el modpack (.mrpack): puede tardar varios minutos…',
  preparingClientCfPack:
    '[CF pack] Preparando los archivos del cliente (archivo {{fileId}}, proyecto {{projectId}})…',
  clientModsReady: '[ValidateMods] Sincronización completa.',
  fetchingGame: 'Preparando Minecraft {{version}}…',
  launchFailed: 'No se pudo iniciar: {{detail}}',
  launchCancelled: 'Inicio cancelado.',
};
