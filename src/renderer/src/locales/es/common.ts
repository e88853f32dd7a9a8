/*
 * Holds Spanish texts under flat keys whose dots are part of the key, such as
 * 'common.offline.title', so a lookup needs the whole string rather than a walk through nested
 * objects. The nested catalogue in the common folder exports the same name, esCommon, and repeats
 * much of this wording.
 */
import type { enCommon } from '../en/common';
import type { Translated } from '../normalizeResource';

/**
 * A wording change here usually has a twin: the 'closeBehavior.*' texts match those in
 * common/shell.ts, and the offline and screenFailed texts match common/words.ts. The tray and quit
 * texts describe opposite outcomes for running servers, kept online or stopped with players
 * disconnected, so they must not be swapped.
 */
export const esCommon: Translated<typeof enCommon> = {
  'common.cancel': 'Cancelar',
  'common.close': 'Cerrar',
  'common.failedToSaveSettings': 'No se pudo guardar la configuración',
  'common.language': 'Idioma',
  'common.loading': 'Cargando...',
  'common.moreAbout': 'Más sobre "{{name}}"',
  'common.notifications': 'Notificaciones',
  'common.save': 'Guardar',
  'common.saving': 'Guardando...',
  'common.tryAgain': 'Intentar de nuevo',

  'common.offline.title': 'No tienes conexión',
  'common.offline.description':
    'Comprueba tu conexión a internet. Tus propios servidores siguen funcionando sin ella.',
  'common.screenFailed.title': 'Esta pantalla ha encallado',
  'common.screenFailed.description': 'Tus servidores no se ven afectados.',

  'common.sidebar.home': 'Inicio',
  'common.sidebar.navigation': 'Navegación principal',

  'closeBehavior.title': '¿Qué debe ocurrir al cerrar la aplicación?',
  'closeBehavior.description':
    'Elige cómo debe comportarse VezorIvarive cuando haces clic en el botón de cerrar. Puedes cambiar esta preferencia más tarde en la configuración.',
  'closeBehavior.trayTitle': 'Cerrar a la bandeja del sistema',
  'closeBehavior.trayDescription':
    'Mantén la aplicación ejecutándose en segundo plano y conserva todas las conexiones de los servidores',
  'closeBehavior.trayTooltip':
    'La aplicación se minimizará en la bandeja del sistema y continuará ejecutándose. Tus servidores de Minecraft se mantendrán en línea y accesibles.',
  'closeBehavior.quitTitle': 'Salir por completo',
  'closeBehavior.quitDescription':
    'Cierra la aplicación por completo y detén todos los servidores en ejecución',
  'closeBehavior.quitTooltip':
    'La aplicación se cerrará por completo y todos los servidores de Minecraft se detendrán. Los jugadores serán desconectados.',
  'closeBehavior.remember': 'Esta elección se recordará para sesiones futuras',
  'closeBehavior.continue': 'Continuar',
};
