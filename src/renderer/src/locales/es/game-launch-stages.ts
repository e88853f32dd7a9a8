/*
 * Spanish progress lines for starting the game, from comparing mods and fetching a modpack to
 * preparing the game version, plus the closing lines for failure and cancellation.
 */
import type { GAME_LAUNCH_STAGES } from '#shared/texts/game-launch-stages';
import type { Translated } from '../catalogue';

/**
 * With name "Aventura" and count 120, installingClientPack reads "Instalando el modpack: Aventura
 * (120 archivos)". launchFailed ends on {{detail}}, which brings its own punctuation.
 */
export const esGameLaunchStages: Translated<typeof GAME_LAUNCH_STAGES> = {
  launchBegins: 'Iniciando Minecraft...',
  syncingClientMods: 'Comparando tus mods con los del servidor…',
  installingClientPack: 'Instalando el modpack: {{name}} ({{count}} archivos)',
  downloadingClientMrpack: 'Descargando el modpack. Puede tardar varios minutos…',
  preparingClientCfPack: 'Descargando el modpack de CurseForge…',
  clientModsReady: 'Tus mods están listos.',
  fetchingGame: 'Preparando Minecraft {{version}}…',
  launchFailed: 'No se pudo iniciar: {{detail}}',
  launchCancelled: 'Inicio cancelado.',
};
