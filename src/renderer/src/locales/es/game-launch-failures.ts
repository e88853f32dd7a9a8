/*
 * Spanish sentences for a game launch or a server join that did not succeed. They run from the
 * launcher program itself, through bans and the whitelist, to client mods and modpacks that could
 * not be obtained. Names in double braces are slots for runtime values and must keep their exact
 * spelling, since a translated slot name would no longer match the value meant for it. Many of the
 * mod and modpack texts send the player to the server's owner, because the player cannot change
 * what the server runs.
 */
import type { GAME_LAUNCH_FAILURES } from '#shared/texts/game-launch-failures';
import type { Translated } from '../catalogue';

/**
 * Punctuation around a slot decides what may go in it. launcherAccountNotWritten puts a full stop
 * after {{detail}}, so the detail should come without one. gameNotLaunched uses \n to give the
 * detail a line of its own, which leaves room for longer text. clientModMissing uses {{name}}
 * twice, in the explanation and again after the line break next to {{hint}}; an empty hint leaves
 * just a trailing space. win32, darwin and linux are Node platform identifiers and stay
 * untranslated so they can be compared with {{platform}}. clientPackWithoutIds and
 * clientPackWithoutFileId share one wording, so an edit to one belongs in the other too.
 */
export const esGameLaunchFailures: Translated<typeof GAME_LAUNCH_FAILURES> = {
  launcherMissing:
    'Falta el programa que inicia Minecraft. Comprueba si un antivirus lo ha retirado e instala VezorIvarive de nuevo. Su sitio es: {{path}}',
  launcherUnsupported: 'Sistema no compatible: {{platform}}. Los compatibles son: win32, darwin, linux.',
  launcherAccountNotWritten:
    'No se pudo pasar tu cuenta de Minecraft al juego: {{detail}}. Reinicia la aplicación y vuelve a entrar.',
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
  clientModWithoutVersions:
    'No hay {{project}} para Minecraft {{version}} con {{loader}}. Pide al propietario del servidor que lo sustituya o lo quite y vuelve a entrar.',
  clientModWithoutFile:
    'La versión de {{project}} que usa este servidor ya no se ofrece. Pide a su propietario que lo actualice y vuelve a entrar.',
  clientPackOfFile:
    'En {{server}} se juega con el modpack {{name}}, que se hizo a partir de un archivo. Pide a su propietario ese archivo (.mrpack o .zip), ponlo en {{folder}} y vuelve a entrar.',
  clientPackWithoutIds:
    'No se sabe qué versión del modpack usa este servidor. Pide a su propietario que vuelva a elegir el modpack y entra de nuevo.',
  clientPackWithoutFile:
    'Modrinth ya no ofrece el modpack de este servidor. Pide a su propietario que elija otra versión y vuelve a entrar.',
  clientPackFileFailed:
    'Un archivo del modpack no se pudo descargar: {{path}}. Comprueba tu conexión a internet y vuelve a entrar.',
  clientPackWithoutFileId:
    'No se sabe qué versión del modpack usa este servidor. Pide a su propietario que vuelva a elegir el modpack y entra de nuevo.',
  clientPackByHand:
    'El modpack no se descargó: su página de CurseForge se cerró antes. Pulsa "Intentar de nuevo" para volver a abrirla.',
};
