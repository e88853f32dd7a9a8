/*
 * Spanish sentences for a server's resource pack, from choosing the file to what happens to the
 * pack long after its upload. The first part concerns the chosen archive: its type, size, zip
 * structure, entry names and pack.mcmeta. Next come the server and the hosting service, including
 * unreadable answers, full storage, rate limits and refusals. The last few describe a pack that
 * was removed, expired or uploaded again. Some causes have two keys, one of them with Refused in
 * its name, and a few of those pairs share their wording exactly, so a change to one text should
 * be carried to its twin.
 */
import type { RESOURCE_PACK_FAILURES } from '#shared/texts/resource-pack-failures';
import type { Translated } from '../catalogue';

/**
 * The Rejected and Failed texts have no space before {{detail}}, so a detail has to begin with its
 * own, and an empty one leaves a clean ending: status 503 with " Ocupado." gives "La subida falló
 * (HTTP 503). Ocupado.", and without detail "La subida falló (HTTP 503).". The limits are written
 * out as words: 250 MiB in resourcePackTooLarge and resourcePackRefusedSize, 1 MB in
 * resourcePackMcmetaTooLarge and resourcePackRefusedMcmeta. A changed limit means editing both
 * texts of its pair. resourcePackRefusedEntry lists the offending names through {{detail}}, while
 * resourcePackRefusedEntries works without them. File names such as pack.mcmeta and the field
 * pack.pack_format stay untranslated because users must find them literally.
 */
export const esResourcePackFailures: Translated<typeof RESOURCE_PACK_FAILURES> = {
  resourcePackNotChosen: 'No se eligió ningún archivo.',
  resourcePackNotAZip: 'Solo se pueden subir archivos .zip.',
  resourcePackNotReadable: 'No se pudo leer el archivo elegido.',
  resourcePackNotAFile: 'La ruta elegida no es un archivo.',
  resourcePackEmpty: 'El archivo está vacío.',
  resourcePackTooLarge: 'Los paquetes de recursos pueden ocupar 250 MiB como máximo.',
  resourcePackWithoutHeader: 'Este archivo no es un .zip, diga lo que diga su nombre. Elige otro.',
  resourcePackWithoutEnd: 'Este .zip está dañado o incompleto. Descárgalo de nuevo.',
  resourcePackZip64:
    'Este .zip se comprimió de una forma que Minecraft no puede leer (ZIP64). Descomprímelo y comprímelo de nuevo con tu administrador de archivos.',
  resourcePackWithoutFiles: 'El archivo comprimido está vacío.',
  resourcePackEntryInvalid:
    'Minecraft no puede leer «{{entry}}» en este paquete. Quítalo, o usa en su nombre solo minúsculas, números, puntos, guiones y guiones bajos.',
  resourcePackMcmetaElsewhere:
    'El paquete está en una carpeta dentro de este .zip («{{entry}}»). Descomprímelo y comprime solo el contenido de esa carpeta.',
  resourcePackMcmetaMissing:
    'Esto no parece un paquete de recursos de Minecraft: falta pack.mcmeta en la raíz del archivo.',
  resourcePackMcmetaTooLarge: 'pack.mcmeta supera el límite de 1 MB.',
  resourcePackMcmetaNotJson: 'El pack.mcmeta de este paquete está dañado. Descarga el paquete de nuevo.',
  resourcePackMcmetaWithoutFormat:
    'A pack.mcmeta le falta pack.pack_format: esto no parece un paquete de recursos de Minecraft Java.',
  resourcePackUnreadable: 'No se pudo leer el archivo comprimido: {{detail}}',
  resourcePackWithoutServer: 'No se eligió ningún servidor.',
  resourcePackUploadRunning: 'Ya se está subiendo un paquete de recursos para este servidor.',
  resourcePackServerNotFound: 'No se encontró el servidor.',
  resourcePackNotForBedrock: 'Solo los servidores de Minecraft Java admiten paquetes de recursos.',
  resourcePackFolderNotFound: 'No se encontró la carpeta del servidor.',
  resourcePackNoneThere: 'Este servidor no tiene ningún paquete de recursos.',
  resourcePackServiceNotSetUp: 'Esta aplicación no tiene ningún servicio que aloje paquetes de recursos.',
  resourcePackSessionInvalid:
    'El servicio de paquetes de recursos dio una respuesta ilegible. Inténtalo más tarde.',
  resourcePackPartInvalid:
    'El servicio de paquetes de recursos dio una respuesta ilegible. Inténtalo más tarde.',
  resourcePackAnswerInvalid:
    'El servicio de paquetes de recursos dio una respuesta ilegible. Inténtalo más tarde.',
  resourcePackPartTooSmall: 'El archivo no se pudo leer hasta el final. Elígelo de nuevo.',
  resourcePackWithoutData: 'No se pudo leer ningún dato del archivo.',
  resourcePackStorageFull: 'El servicio de paquetes no tiene más espacio.',
  resourcePackStorageFullFor:
    'El servicio de paquetes no tiene más espacio: inténtalo de nuevo en unos {{minutes}} minutos.',
  resourcePackRateLimited:
    'Se alcanzó el límite de subidas: espera {{seconds}} segundos e inténtalo de nuevo.',
  resourcePackForbidden:
    'Este archivo no se puede subir: el servicio de paquetes restringe su contenido por derechos de autor.',
  resourcePackBlocked: 'Este archivo no se puede subir: el servicio de paquetes lo bloquea.',
  resourcePackRefusedZip64:
    'Este .zip se comprimió de una forma que Minecraft no puede leer (ZIP64). Descomprímelo y comprímelo de nuevo con tu administrador de archivos.',
  resourcePackRefusedWithoutMcmeta:
    'No se encontró pack.mcmeta en la raíz del archivo. Asegúrate de que esté en el primer nivel del ZIP.',
  resourcePackRefusedDamaged:
    'Este .zip está dañado o se comprimió de una forma poco habitual. Descomprímelo y comprímelo de nuevo con tu administrador de archivos.',
  resourcePackRefusedMcmeta: 'pack.mcmeta supera el límite de 1 MB. Corrige el paquete e inténtalo de nuevo.',
  resourcePackRefusedEntry:
    'Minecraft no puede leer algunos archivos de este paquete. Quítalos, o usa en sus nombres solo minúsculas, números, puntos, guiones y guiones bajos: {{detail}}',
  resourcePackRefusedEntries:
    'Minecraft no puede leer algunos archivos de este paquete. Quítalos, o usa en sus nombres solo minúsculas, números, puntos, guiones y guiones bajos.',
  resourcePackRefusedSize: 'El archivo es demasiado grande para subirlo (máximo 250 MiB).',
  resourcePackUploadRejected: 'La subida falló: el archivo se rechazó por no ser válido.{{detail}}',
  resourcePackPartRejected: 'La subida falló: el archivo se rechazó por no ser válido.{{detail}}',
  resourcePackDeleteRejected: 'La eliminación falló: el archivo se rechazó por no ser válido.{{detail}}',
  resourcePackUploadFailed: 'La subida falló (HTTP {{status}}).{{detail}}',
  resourcePackPartFailed: 'La subida falló (HTTP {{status}}).{{detail}}',
  resourcePackDeleteFailed: 'La eliminación falló (HTTP {{status}}).{{detail}}',
  resourcePackTakenAway: '{{pack}} se quitó de este servidor.',
  resourcePackForbiddenSince:
    'Un administrador retiró «{{pack}}» por derechos de autor o por incumplir las normas, y ya no está en este servidor. Sube otro paquete.',
  resourcePackExpired:
    '«{{pack}}» caducó y no hay ninguna copia en este equipo, así que se quitó. Vuelve a subir el paquete.',
  resourcePackRenewed:
    'Tu paquete de recursos caducó y se volvió a subir automáticamente. Si el servidor está en marcha, reinícialo para que los jugadores reciban la nueva dirección.',
  resourcePackNotRenewed: 'El paquete de recursos caducó y no se pudo volver a subir: {{detail}}',
};
