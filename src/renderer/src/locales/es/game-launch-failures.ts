import type { GAME_LAUNCH_FAILURES } from '#shared/texts/game-launch-failures';
import type { Translated } from '../catalogue';

export const esGameLaunchFailures: Translated<typeof GAME_LAUNCH_FAILURES> = {
  launcherMissing:
    'No se encuentra el programa PortableMC en: {{path}}\nForma parte de VezorIvarive. Comprueba si un antivirus lo ha retirado e instala VezorIvarive de nuevo.',
  launcherUnsupported: 'Sistema no compatible: {{platform}}. Los compatibles son: win32, darwin, linux.',
  launcherAccountNotWritten: 'No se pudo escribir el archivo de cuentas de PortableMC: {{detail}}',
  launcherEndedSilently:
    'El programa que inicia Minecraft terminó sin ningún mensaje (código de salida {{exitCode}}). Vuelve a entrar. Si no ayuda, instala VezorIvarive de nuevo.',
  gameNotLaunched:
    'No se pudo descargar o iniciar Minecraft. Comprueba tu conexión a internet y vuelve a entrar.\n{{detail}}',
  playerBanned: 'Estás expulsado de este servidor.',
  playerNotWhitelisted: 'No estás en la lista blanca de este servidor. ¿Quieres pedir que te añadan?',
  gameVersionUnclear:
    'No se sabe con qué versión de Minecraft y qué cargador se juega en {{server}}. Pide a su propietario que lo abra una vez en VezorIvarive y vuelve a entrar.',
  joinAddressUnclear:
    '"{{address}}" no puede ser la dirección de {{server}}. Pide la correcta a su propietario y entra con ella.',
  clientModMissing:
    'En {{server}} se juega con {{name}}, que no está en ningún catálogo. Pide el archivo a su propietario, ponlo en {{folder}} y vuelve a entrar.\nfalta: {{name}} {{hint}}',
  clientModNotFetched:
    '{{name}} no se descargó: su página de CurseForge se cerró antes. Pulsa "Intentar de nuevo" para volver a abrirla.',
  clientModGone:
    '{{name}} ya no está en Modrinth. Pide al propietario del servidor que lo sustituya o lo quite y vuelve a entrar.',
  clientModWithoutVersions: 'No hay versiones de {{project}} para {{version}} (cargador: {{loader}}).',
  clientModWithoutFile: 'No se encuentra el archivo de {{project}} para {{version}} (cargador: {{loader}}).',
  clientPackOfFile:
    'En {{server}} se juega con el modpack {{name}}, que se hizo a partir de un archivo. Pide a su propietario ese archivo (.mrpack o .zip), ponlo en {{folder}} y vuelve a entrar.',
  clientPackWithoutIds: '[mrpack] falta projectId o versionId',
  clientPackWithoutFile: '[mrpack] la versión no tiene ningún archivo que se pueda descargar',
  clientPackFileFailed: '[mrpack] no se pudo descargar: {{path}}',
  clientPackWithoutFileId: '[CF pack] falta fileID',
  clientPackByHand: '[CF pack] El ZIP del modpack hay que descargarlo a mano de CurseForge',
};
