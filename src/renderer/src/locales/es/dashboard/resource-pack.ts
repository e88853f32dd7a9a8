/*
 * Provides the Spanish text for offering a resource pack to players, split into two groups: one
 * for the settings section and one for the dialog that uploads, replaces or removes a pack. The
 * dialog's sentences cover the course of an upload, from choosing or dropping a file through
 * validation, preparation, the transfer in parts and finalizing, to success, cancellation or
 * failure. Both groups sit side by side in one exported object, so neither is nested in the other.
 * Only the shape of the English text is imported, as a type.
 */
import type { Translated } from '../../catalogue';
import type { resourcePack as english } from '../../en/dashboard/resource-pack';

/**
 * The 250 MiB limit is written out in noPackConfigured, zipMax and fileTooLarge, so these three
 * must change together and match the limit that is enforced. uploadingChunk counts for people,
 * starting at 1: current 2 and total 5 give "Subiendo parte 2 de 5…". progressBytes adds no unit,
 * so its values must already carry one, as in "12 MiB de 40 MiB". willReplace promises that the
 * old pack goes only after the new upload has completed, and willDelete that no pack remains; both
 * sentences have to change if that behaviour does. Placeholder names such as {{site}} and {{name}}
 * must stay as spelled, or the value is not filled in.
 */
export const resourcePack: Translated<typeof english> = {
  resourcePack: {
    title: 'Paquete de Recursos',
    desc: 'El paquete de recursos que se ofrece a los jugadores al unirse. Los paquetes subidos se alojan en el servicio de paquetes de {{site}}.',
    uploadResourcePack: 'Subir Paquete de Recursos',
    noPackConfigured: 'No hay paquete configurado. Sube un .zip (máx. 250 MiB)',
    requireResourcePack: 'Requerir paquete de recursos',
    requireResourcePackDesc:
      'Cuando está habilitado, los jugadores deben aceptar y descargar el paquete de recursos para unirse. Los jugadores que declinen serán desconectados.',
    active: 'Activo',
  },
  resourcePackDialog: {
    uploadTitle: 'Subir Paquete de Recursos',
    manageDesc: 'Administra el paquete de recursos que reciben los jugadores al unirse a este servidor.',
    uploadDesc:
      'Agrega un paquete de recursos de Minecraft Java a tu servidor. Se aloja en el servicio de paquetes de {{site}} y se entrega a los jugadores automáticamente.',
    willDelete: 'El paquete subido se eliminará y tu servidor no tendrá ningún paquete de recursos.',
    confirmRemove: 'Confirmar Eliminación',
    removing: 'Eliminando…',
    uploadNewPack: 'Subir Paquete Nuevo',
    removePack: 'Eliminar Paquete',
    dragDrop: 'Arrastra y suelta tu paquete de recursos aquí',
    zipMax: 'Archivo .zip ZIP32 · máx. 250 MiB · debe contener pack.mcmeta',
    browseFiles: 'Explorar archivos',
    validPack: 'Paquete válido',
    cancelUpload: 'Cancelar Subida',
    back: 'Atrás',
    replacePack: 'Reemplazar Paquete',
    uploadPack: 'Subir Paquete',
    close: 'Cerrar',
    onlyZip: 'Solo se pueden subir archivos .zip de paquetes de recursos.',
    invalidFileType: 'Tipo de archivo inválido',
    fileTooLarge: 'Los paquetes de recursos deben tener 250 MiB o menos.',
    couldNotResolve: 'No se pudo resolver el archivo seleccionado. Intenta soltar el archivo nuevamente.',
    validating: 'Validando {{name}}…',
    packReplaced: 'Paquete de recursos reemplazado',
    packUploaded: 'Paquete de recursos subido',
    packActive: '{{name}} ya está activo para los jugadores.',
    uploadFailed: 'Error al subir',
    packRemoved: 'Paquete de recursos eliminado',
    packRemovedDesc: 'Los jugadores ya no serán invitados a descargar un paquete de recursos.',
    willReplace:
      'El nuevo paquete reemplaza a {{name}} — el paquete antiguo se eliminará automáticamente después de que la subida se complete.',
    preparing: 'Preparando subida…',
    finalizing: 'Finalizando y validando en el servicio de paquetes…',
    uploadingChunk: 'Subiendo parte {{current}} de {{total}}…',
    uploading: 'Subiendo…',
    uploadCancelled: 'Subida cancelada',
    progressBytes: '{{loaded}} de {{total}}',
  },
};
