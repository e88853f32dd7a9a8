import type { RESOURCE_PACK_FAILURES } from '#shared/texts/resource-pack-failures';
import type { Translated } from '../catalogue';

export const esResourcePackFailures: Translated<typeof RESOURCE_PACK_FAILURES> = {
  resourcePackNotChosen: 'No se eligió ningún archivo.',
  resourcePackNotAZip: 'Solo se pueden subir archivos .zip.',
  resourcePackNotReadable: 'No se pudo leer el archivo elegido.',
  resourcePackNotAFile: 'La ruta elegida no es un archivo.',
  resourcePackEmpty: 'El archivo está vacío.',
  resourcePackTooLarge: 'Los paquetes de recursos pueden ocupar 250 MiB como máximo.',
  resourcePackWithoutHeader: 'Este archivo no es un ZIP válido (falta la cabecera ZIP).',
  resourcePackWithoutEnd:
    'No se encontró el final del directorio central: el ZIP puede estar dañado o incompleto.',
  resourcePackZip64:
    'Este archivo usa extensiones ZIP64. Comprímelo de nuevo como ZIP32 normal: solo se admiten paquetes ZIP32.',
  resourcePackWithoutFiles: 'El archivo comprimido está vacío.',
  resourcePackEntryInvalid:
    'Ruta no válida "{{entry}}": quita los segmentos "..", las barras invertidas, los archivos __MACOSX y las mayúsculas o caracteres no válidos en assets/.',
  resourcePackMcmetaElsewhere: 'pack.mcmeta está en "{{entry}}", y debe estar en la raíz del ZIP.',
  resourcePackMcmetaMissing:
    'Esto no parece un paquete de recursos de Minecraft: falta pack.mcmeta en la raíz del archivo.',
  resourcePackMcmetaTooLarge: 'pack.mcmeta supera el límite de 1 MB.',
  resourcePackMcmetaNotJson: 'pack.mcmeta no es un JSON válido.',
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
  resourcePackSessionInvalid: 'El servicio de paquetes devolvió una sesión de subida no válida.',
  resourcePackPartInvalid: 'El servicio de paquetes respondió a una parte de forma no válida.',
  resourcePackAnswerInvalid: 'El servicio de paquetes devolvió una respuesta no válida.',
  resourcePackPartTooSmall: 'No se pudo dividir el archivo en partes válidas.',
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
    'No se admiten archivos ZIP64. Comprime el paquete de nuevo como ZIP32 normal (hasta 4 GiB) e inténtalo otra vez.',
  resourcePackRefusedWithoutMcmeta:
    'No se encontró pack.mcmeta en la raíz del archivo. Asegúrate de que esté en el primer nivel del ZIP.',
  resourcePackRefusedDamaged:
    'El archivo está dañado o no es un ZIP normal. Comprímelo de nuevo con la compresión deflate normal e inténtalo otra vez.',
  resourcePackRefusedMcmeta: 'pack.mcmeta supera el límite de 1 MB. Corrige el paquete e inténtalo de nuevo.',
  resourcePackRefusedEntry:
    'El archivo contiene rutas no válidas (salidas de la carpeta, barras invertidas, __MACOSX o caracteres no válidos en assets/): {{detail}}',
  resourcePackRefusedEntries:
    'El archivo contiene rutas no válidas (salidas de la carpeta, barras invertidas, __MACOSX o caracteres no válidos en assets/). Limpia el ZIP e inténtalo de nuevo.',
  resourcePackRefusedSize: 'El archivo es demasiado grande para subirlo (máximo 250 MiB).',
  resourcePackUploadRejected: 'La subida falló: el archivo se rechazó por no ser válido.{{detail}}',
  resourcePackPartRejected:
    'La subida de una parte falló: el archivo se rechazó por no ser válido.{{detail}}',
  resourcePackDeleteRejected: 'La eliminación falló: el archivo se rechazó por no ser válido.{{detail}}',
  resourcePackUploadFailed: 'La subida falló (HTTP {{status}}).{{detail}}',
  resourcePackPartFailed: 'La subida de una parte falló (HTTP {{status}}).{{detail}}',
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
