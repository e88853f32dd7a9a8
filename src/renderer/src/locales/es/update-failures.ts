/*
 * Tells the user in Spanish why an update was not found, not offered, or not installed. Where a
 * new version failed to run, closed at start or could not be installed, the message adds that the
 * current one stays.
 */
import type { UPDATE_FAILURES } from '#shared/texts/update-failures';
import type { Translated } from '../catalogue';

/**
 * version changes meaning between entries: in updateNotFound it is the one to beat, so 1.4.0 gives
 * "No hay ninguna versión más nueva que la 1.4.0.", while elsewhere it is the version on offer. In
 * updateDoesNotRun, detail follows a full stop and must read as a sentence of its own.
 */
export const esUpdateFailures: Translated<typeof UPDATE_FAILURES> = {
  updaterNotActive: 'Esta instalación no se actualiza sola. Descarga la versión nueva de nuestro sitio web.',
  updateFeedInvalid: 'El servicio de actualizaciones dio una respuesta ilegible. Inténtalo más tarde.',
  updateFeedNotSetUp: 'Esta aplicación no tiene ningún servicio que informe de versiones nuevas.',
  updateNotFound: 'No hay ninguna versión más nueva que la {{version}}.',
  updateWithoutFile:
    'La versión {{version}} no se ofrece para este tipo de instalación. Descárgala manualmente.',
  updateFolderNotWritable:
    'No tienes permiso para escribir en {{folder}}. Actualiza desde la cuenta a la que pertenece esta carpeta, o pide que te dé permiso de escritura.',
  updateUntrusted:
    'La versión {{version}} no está firmada por los creadores de esta aplicación y no se instala. Inténtalo más tarde.',
  updateDoesNotRun:
    'La versión {{version}} no funciona en este ordenador, así que se mantiene la actual. {{detail}}',
  updateEndedAtStart:
    'La versión {{version}} se cerró al iniciarla en este ordenador, así que se mantiene la actual.',
  updateNotInstalled:
    'La versión {{version}} no se pudo instalar, así que se mantiene la actual. Puede que el disco esté lleno o que otro programa usara sus archivos. Para volver a intentarlo, busca actualizaciones en la configuración.',
};
