/*
 * Gives the Spanish wording for cloud copies of a world that fail to upload or download, with the
 * type import tying it to the shared English texts.
 */
import type { CLOUD_TRANSFER_FAILURES } from '#shared/texts/cloud-transfer-failures';
import type { Translated } from '../catalogue';

/**
 * {{file}} must survive translation: with "level.dat" the lost-file text opens "level.dat ya no
 * está en la nube". uploadUnanswered reports neither success nor failure, because the files were
 * sent but no answer came, so it must not be worded as an error.
 */
export const esCloudTransferFailures: Translated<typeof CLOUD_TRANSFER_FAILURES> = {
  cloudNeedsSignIn: 'Inicia sesión primero: la copia en la nube de este mundo pertenece a sus miembros.',
  cloudKeepsChanging: 'Otros están subiendo este mundo en este momento. Inténtalo de nuevo en un minuto.',
  worldKeepsChanging:
    'Algo sigue cambiando los archivos de este mundo. Cierra otros programas que los usen e inténtalo de nuevo.',
  cloudEmpty:
    'Todavía no hay ninguna copia de este servidor en la nube. Súbelo primero y descárgalo después.',
  cloudFilesLost:
    '{{file}} ya no está en la nube, así que esta versión no se puede descargar. Restaura una copia de seguridad en su lugar.',
  cloudFileGrows:
    'La descarga se detuvo porque {{file}} ocuparía mucho más de lo que se subió. Pide al último miembro que alojó el mundo que revise ese archivo, o restaura una copia de seguridad del mundo.',
  uploadUnanswered:
    'Se ha enviado todo, pero la nube no ha dicho si ha llegado. Se aclarará con la próxima transferencia, antes que nada.',
};
