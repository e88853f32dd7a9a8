/*
 * Collects short Spanish words and phrases that many screens can share, such as save, close and
 * loading, along with small groups for errors, paging and anonymous usage data. Here top-level
 * keys include plain strings as well as groups, and the index spreads them unprefixed, so a new
 * key must not clash with another section's.
 */
import type { Translated } from '../../catalogue';
import type { words as english } from '../../en/common/words';

/**
 * The _one and _other endings are plural categories: count 1 gives "1 resultado", while 0 or 5
 * gives "0 resultados" or "5 resultados". offline.title blames the user's connection, whereas
 * silentTitle says the service is not answering. analytics.description lists what is collected, so
 * it has to change whenever that data does.
 */
export const words: Translated<typeof english> = {
  save: 'Guardar',
  saving: 'Guardando...',
  cancel: 'Cancelar',
  discard: 'Descartar cambios',
  settingsSaved: 'Configuración guardada',
  settingsSavedDescription: 'La configuración de la aplicación se ha actualizado.',
  error: 'Error',
  failedToSaveSettings: 'No se pudo guardar la configuración',
  unsavedChanges: '¡Tienes cambios sin guardar!',
  close: 'Cerrar',
  open: 'Abrir',
  language: 'Idioma',
  unknown: 'Desconocido',
  unknownError: 'Error desconocido',
  loading: 'Cargando...',
  moreAbout: 'Más sobre "{{name}}"',
  resultCount_one: '{{count}} resultado',
  resultCount_other: '{{count}} resultados',
  notifications: 'Notificaciones',
  offline: {
    title: 'No tienes conexión',
    silentTitle: 'El servicio no responde',
    description: 'Comprueba tu conexión a internet. Tus propios servidores siguen funcionando sin ella.',
  },
  screenFailed: {
    title: 'Esta pantalla ha encallado',
    description: 'Tus servidores no se ven afectados.',
    codeMissing: 'Faltan archivos de la app. Ciérrala y vuelve a abrirla o a instalarla.',
  },
  aria: {
    closeAndReturn: 'Cerrar y volver a la lista de servidores',
  },
  actions: {
    scrollToBottom: 'Desplazarse hasta el final',
  },
  pagination: {
    pagination: 'Paginación',
    page: 'Página {{number}}',
    previousAria: 'Ir a la página anterior',
    nextAria: 'Ir a la página siguiente',
    next: 'Siguiente',
  },
  errorPanel: {
    tryAgain: 'Intentar de nuevo',
    diagnosticsCopied: '¡Diagnósticos copiados al portapapeles!',
    failedToCopyDiagnostics: 'No se pudieron copiar los diagnósticos',
    copied: 'Copiado',
    copyDiagnostics: 'Copiar diagnósticos',
    discordSupport: 'Soporte de Discord',
  },
  analytics: {
    allowTracking: 'Permitir seguimiento de uso anónimo',
    description:
      'Todos los datos son anónimos, sin información personal. Incluyen la versión de Minecraft, el tipo de servidor y la versión de la aplicación.',
    privacyPolicy: 'Ver Política de Privacidad',
  },
};
