/*
 * Words, in Spanish, why a shared world could not be uploaded, downloaded or stored, and what the
 * user can do next. The map is flat, with keys typed from the shared failure texts rather than
 * from an English locale module. Many messages also say what state the folder or the cloud copy
 * was left in, so a wording has to stay true to the moment at which its failure is raised.
 */
import type { SHARED_WORLD_FAILURES } from '#shared/texts/shared-world-failures';
import type { Translated } from '../catalogue';

/**
 * Four messages say the cloud world is kept, for different reasons: sharedFolderEmpty has nothing
 * to share, sharedWorldGone finds no world, sharedWorldReplaced finds almost nothing of the
 * group's world, and sharedCopyOld finds an older copy. The last two send the user to start the
 * server, where a question settles which world to play. A full stop follows detail in the
 * unreadable and busy messages, so the inserted text should not bring its own. "level-name" is the
 * literal server setting and must not be translated.
 */
export const esSharedWorldFailures: Translated<typeof SHARED_WORLD_FAILURES> = {
  worldNotUploaded: 'Aún no se ha subido nada de este servidor',
  worldBackupGone: 'Esta copia de seguridad ya no existe',
  worldNotYours: 'No eres miembro de este servidor',
  tooManyWorldBackups: 'Has hecho demasiadas copias de seguridad de este mundo. Elimina algunas primero',
  uploadFromFuture: 'El reloj de este ordenador está mal',
  sharedWorldMovedOn:
    'Alguien ha subido otra versión de este mundo desde que este equipo obtuvo la suya. Descárgala primero; no se ha enviado nada.',
  uploadCancelled: 'Se canceló la subida.',
  sharedFolderEmpty:
    'No hay nada que compartir en {{folder}}, así que el mundo de la nube queda como está. Si la carpeta está en una unidad externa o de red, conéctala.',
  sharedWorldGone:
    'Ya no hay ningún mundo en {{folder}}, así que el de la nube se conserva. Vuelve a ponerlo, o descarga el de la nube.',
  sharedWorldReplaced:
    'En {{folder}} no queda casi nada del mundo que juega tu grupo, así que el de la nube se conserva. Si el mundo está en una unidad externa o de red, conéctala. Si lo has cambiado a propósito, inicia el servidor: se te preguntará en cuál de los dos jugar.',
  sharedCopyOld:
    'En {{folder}} hay una copia más antigua del mundo al que juega tu grupo, así que el de la nube se queda como está. Inicia el servidor: se te preguntará en cuál de los dos quieres jugar.',
  sharedWorldOutOfSight:
    'El mundo «{{world}}» no se puede compartir: su carpeta es un enlace o tiene un nombre reservado. Muévela a la carpeta del servidor con otro nombre.',
  sharedWorldRenamed:
    'Otro miembro ha cambiado el nombre del mundo a «{{world}}», pero aún no lo ha subido, y el juego crearía uno vacío. Pídele que inicie el servidor o pulse Subir e inténtalo de nuevo. O escribe el nombre del mundo que tienes como «level-name» en los ajustes.',
  sharedWorldLinked:
    '{{path}} es un enlace, y aquello a lo que lleva no se puede compartir. Pon los archivos reales en lugar del enlace e inténtalo de nuevo.',
  sharedFileUnreadable:
    'No se puede leer {{path}} y no se ha cambiado nada: {{detail}}. Cierra lo que lo esté usando e inténtalo de nuevo.',
  sharedFileBusy:
    'No se puede reemplazar {{path}}, así que la carpeta queda como estaba: {{detail}}. Cierra lo que lo esté usando e inténtalo de nuevo.',
  sharedPathBlocked:
    'Un archivo del mundo compartido debe ir en {{path}}, donde hay otra cosa. Muévela e inténtalo de nuevo; no se ha cambiado nada.',
  sharedFileNotFetched:
    'La descarga está incompleta: falta {{path}}. No se ha cambiado nada; inténtalo de nuevo.',
  sharedFolderChanged:
    '{{path}} cambió mientras se descargaba el mundo más reciente. No se ha reemplazado nada; inténtalo de nuevo.',
  sharedDownloadCutShort:
    'Una descarga en {{folder}} se interrumpió y aún no se ha podido deshacer. Cierra lo que use la carpeta y reinicia la aplicación.',
  driveRoundsTimes:
    'La unidad de {{folder}} no guarda la hora exacta de los archivos, y todos parecerían cambiados. Mueve el servidor a otra unidad para compartirlo.',
  unsentPlayKept:
    'Archivos de este equipo que nunca se subieron han dejado sitio a la versión de la nube. Se conservan en {{folder}}',
  sharedFilesNotStored:
    'Este equipo no puede guardar algunos archivos del mundo compartido con sus nombres. Se quedan en la nube: {{files}}',
  sharedFilesNotSent:
    'Algunos archivos no se comparten, porque son enlaces o porque otros equipos no pueden guardarlos con sus nombres. Pon los archivos reales en lugar de los enlaces o cambia los nombres: {{files}}',
};
