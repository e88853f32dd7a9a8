/*
 * Contains the Spanish text for naming a server, choosing its location, assigning memory and
 * switching on connected services. The alert group words the outcomes of comparing the memory
 * assigned with what the computer has free and with the optimal range for the server type. Numbers
 * and the type name arrive through placeholders, while units and some fixed figures are part of
 * the text.
 */
import type { Translated } from '../../catalogue';
import type { performance as english } from '../../en/setup/performance';

/**
 * Memory values must be passed as plain megabyte numbers, since "MB" is already in the strings:
 * min 2048, max 4096 and type "Paper" give "Estás en el rango óptimo de 2048-4096 MB para un
 * servidor Paper." With that range, 1024 suits the below texts, 3072 the optimal ones and 6144 the
 * above ones; the exceeds texts compare with free memory instead. The 512 MB in ramMin, and the 6
 * hours and 3 copies in automatedBackupsDesc, are literals that don't follow a changed setting.
 */
export const performance: Translated<typeof english> = {
  performance: {
    title: 'Configuración de Rendimiento',
    subtitle: 'Asigna un nombre a tu servidor, elige su ubicación y configura los ajustes de rendimiento.',
    nameServer: 'Asigna un Nombre a tu Servidor',
    saveLocation: 'Ubicación de Guardado',
    selectDirectory: 'Selecciona un directorio para el servidor...',
    change: 'Cambiar',
    locationFuture: '¿Usar esta ubicación para todos los servidores futuros?',
    locationYes: 'Sí',
    locationJustThis: 'Solo esta vez',
    cloudFolder: 'Carpeta sincronizada en la nube detectada',
    cloudFolderDesc: 'OneDrive/Dropbox/iCloud/Google Drive puede corromper descargas y bloquear archivos',
    ramLabel: 'Asignación de RAM (MB)',
    ramMin: '512 MB',
    ramAvailable: 'Disponible: {{ram}} MB',
    ramTotal: '{{ram}} MB',
    ramOptimalVanilla: 'Rango óptimo para servidores Vanilla.',
    ramOptimalPaper: 'Rango óptimo para servidores Paper.',
    ramOptimalModded: 'Rango óptimo para servidores Modificados.',
    ramOptimalBedrock: 'Rango óptimo para servidores Bedrock.',
    alert: {
      insufficientTitle: 'RAM Disponible Insuficiente',
      insufficientDesc:
        'Tu sistema solo tiene {{available}} MB disponibles, pero el rango óptimo para servidores {{type}} es {{min}}-{{max}} MB. Considera cerrar otros programas.',
      exceedsTitle: 'Excede la RAM Disponible',
      exceedsDesc:
        'La asignación excede tu RAM disponible ({{available}} MB). El rendimiento de tu computadora se verá afectado significativamente. Considera cerrar otros programas antes de continuar.',
      optimalTitle: 'Configuración de RAM Óptima',
      optimalDesc: 'Estás en el rango óptimo de {{min}}-{{max}} MB para un servidor {{type}}.',
      rangeOptimal: 'Rango óptimo para servidores {{type}}.',
      rangeOptimalTitle: 'Configuración de RAM {{type}}',
      belowTitle: 'Por Debajo del Óptimo',
      belowDesc:
        'Para un rendimiento óptimo en servidores {{type}}, recomendamos {{min}}-{{max}} MB de RAM. Considera aumentar tu asignación para un mejor rendimiento.',
      aboveTitle: 'Por Encima del Óptimo',
      aboveDesc:
        'Tu asignación excede el rango óptimo de {{min}}-{{max}} MB para servidores {{type}}. Esto puede no proporcionar beneficios adicionales y podría desperdiciar recursos del sistema.',
    },
    connectedServices: 'Servicios Conectados',
    tunnelConnection: 'Conexión de Túnel',
    tunnelConnectionDesc:
      'Una dirección de servidor accesible desde cualquier lugar proporcionada por Playit.gg',
    automatedBackups: 'Copias de Seguridad Automáticas',
    automatedBackupsDesc:
      'Una copia de seguridad del servidor cada 6 horas, manteniendo las últimas 3 copias',
    quorlContent: 'Contenido Quorl',
    quorlContentDesc: 'Tienda de ítems',
    serverNameInUse: 'Nombre de Servidor en Uso',
    serverNameInUseDesc: 'Ya existe un servidor con este nombre. Por favor elige un nombre diferente.',
    serverLocationRequired: 'Ubicación del Servidor Requerida',
    serverLocationRequiredDesc:
      'Por favor selecciona una ubicación para guardar tu servidor antes de continuar.',
    cannotVerifyLocation: 'No se Puede Verificar la Ubicación del Servidor',
    cannotVerifyLocationDesc: 'No pudimos verificar los servidores existentes. Por favor intenta de nuevo.',
    locationSaved: 'Ubicación Guardada',
    locationSavedDesc: 'Esta ubicación se usará para servidores futuros.',
    failedToSelectDirectory: 'No se Pudo Seleccionar el Directorio',
    failedToSelectDirectoryDesc: 'No se pudo abrir el selector de directorios.',
    failedToSaveLocation: 'No se Pudo Guardar la Ubicación',
    failedToSaveLocationDesc: 'No se pudo guardar esta ubicación como predeterminada.',
  },
};
