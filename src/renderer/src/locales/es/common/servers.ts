/*
 * Provides the Spanish wording for running a server and launching the game client: control buttons
 * and their errors, status labels, the choice between local and cloud files, Java protection
 * warnings, icon cropping and launch progress. The object holds text only, so which message
 * appears is decided by whoever looks up the key. Many entries come as a title with a matching
 * description, such as killing and killingDesc, and the two should be changed together. Several
 * descriptions also state what happens to the server or its files, so a change in that behaviour
 * needs a change of wording here.
 */
import type { Translated } from '../../catalogue';
import type { servers as english } from '../../en/common/servers';

/**
 * hashConflict has two descriptions so that a server without a name does not leave empty quotes:
 * with serverName "Aldea", descNamed says 'para "Aldea"', while descUnnamed drops that part. Its
 * labels end in a colon because an explanation follows. In javaSecurity, confirmDescription tells
 * the user how long the choice lasts: restarts and scheduled starts with the same script and Java,
 * until the application closes. Keep that scope in step with the behaviour. The cropper's 64×64 is
 * literal text, not a placeholder. With done 12 and total 80, filesProgress gives "12/80
 * archivos".
 */
export const servers: Translated<typeof english> = {
  serverControl: {
    cannotStart: 'No se puede iniciar el servidor',
    ownerMustUpload:
      'El propietario del servidor debe subirlo a la nube antes de que puedas iniciar este servidor.',
    startFailed: 'No se pudo iniciar el servidor',
    startWithJava: 'Iniciar con Java {{version}}',
    unknownError: 'Ocurrió un error desconocido',
    noServerSelected: 'No se ha seleccionado ningún servidor',
    selectServerFirst: 'Selecciona un servidor primero.',
    startingClient: 'El cliente {{serverType}} para {{mcVersion}} se está iniciando...',
    accessDenied: 'Acceso denegado',
    banned: 'Estás baneado de este servidor.',
    notWhitelisted: 'No estás en la lista blanca',
    notWhitelistedDesc: 'No estás en la lista blanca de este servidor.',
    launchFailed: 'No se pudo iniciar Minecraft',
    cancelFailed: 'No se pudo cancelar el inicio',
    setupKept: '{{name}} ya estaba listo y sigue en marcha',
    setupKeptDesc: 'Si aún no tiene dirección pública, puedes añadirla en su pestaña Túneles.',
    stopFailed: 'No se pudo detener el servidor',
    restarting: 'Reiniciando el servidor',
    restartingDesc: 'Tu servidor de Minecraft se está reiniciando...',
    restartFailed: 'No se pudo reiniciar el servidor',
    killing: 'Forzando el cierre del servidor',
    killingDesc: 'Terminando el servidor a la fuerza...',
    killFailed: 'No se pudo forzar el cierre del servidor',
    noServerAddress: 'No hay dirección de servidor disponible',
    hostNotShared: 'El anfitrión aún no ha compartido la dirección del servidor.',
    moreActions: 'Más acciones',
    restart: 'Reiniciar',
    kill: 'Forzar cierre',
    join: 'Unirse',
    start: 'Iniciar',
    stop: 'Detener',
    inUse: 'El servidor está actualmente en uso',
    ownerMustUploadBeforeStart:
      'El propietario del servidor debe subirlo a la nube antes de que puedas iniciarlo',
  },
  status: {
    online: 'En línea',
    offline: 'Desconectado',
    starting: 'Iniciando',
    stopping: 'Deteniendo',
    hosted: 'Alojado',
  },
  hashConflict: {
    title: 'Cambios locales detectados',
    descNamed:
      'Se han detectado cambios locales para "{{serverName}}" que difieren de la versión en la nube.',
    descUnnamed: 'Se han detectado cambios locales que difieren de la versión en la nube.',
    chooseProceed: 'Elige cómo quieres continuar:',
    continueLocal: 'Continuar con los cambios locales:',
    continueLocalDesc: 'Iniciar el servidor con tus archivos locales actuales',
    overrideCloud: 'Reemplazar con la versión en la nube:',
    overrideCloudDesc: 'Descargar y usar la última versión subida desde la nube',
    cancelLabel: 'Cancelar:',
    cancelDesc: 'Cancelar el inicio del servidor',
    overrideBtn: 'Reemplazar con la nube',
    continueBtn: 'Continuar con lo local',
  },
  javaSecurity: {
    runtimeUpdatedTitle: 'Quorl Java {{major}} actualizado',
    runtimeUpdatedDescription:
      'La versión verificada {{version}} está lista para los inicios administrados por VezorIvarive. Los scripts personalizados pueden usar otro Java.',
    runtimeUpdateFailedTitle: 'No se pudo actualizar Quorl Java {{major}}',
    runtimeUpdateFailedDescription:
      'Se conservó el Java existente. Se comprobará la protección antes de iniciar este servidor.',
    mitigatedTitle: 'Protección de seguridad de Java aplicada',
    mitigatedDescription:
      'La mitigación de inicio para CVE-2026-114938 se verificó y se aplicó a este inicio. Actualiza Java para una solución permanente.',
    title: 'Aviso de seguridad de Java',
    description:
      'CVE-2026-114938 puede afectar a los servidores de Java en algunos procesadores x86-64. Un servidor afectado podría quedar expuesto a caídas, divulgación de memoria o ejecución remota de código.',
    customScript:
      'Este servidor usa un script de inicio personalizado. VezorIvarive no modificó el script ni sus archivos de argumentos y no puede verificar la protección del Java que utiliza.',
    verificationFailed:
      'VezorIvarive no pudo verificar o aplicar la protección de inicio para este Java. El servidor no se ha iniciado.',
    remediation:
      'Comprueba qué Java usa este servidor y actualízalo a una versión corregida que el proveedor haya confirmado, o aplica la mitigación recomendada de la JVM y reinicia. Después de los cambios, cancela e inicia de nuevo para volver a comprobarlo.',
    readBlog: 'Leer la entrada del blog',
    openFiles: 'Abrir los archivos del servidor',
    remoteFiles:
      'Abre los archivos del servidor en el equipo remoto para revisar su configuración de inicio.',
    cancel: 'Cancelar el inicio',
    startAnyway: 'Iniciar de todos modos',
    confirmTitle: '¿Iniciar sin protección verificada?',
    confirmDescription:
      'No se ha verificado la protección contra CVE-2026-114938. Iniciar un servidor afectado podría exponerlo a caídas, divulgación de datos confidenciales o ejecución remota de código. Esta elección también vale para los reinicios y los inicios programados con el mismo script y el mismo Java, hasta que cierres la aplicación.',
    confirmStart: 'Entiendo, iniciar de todos modos',
    back: 'Volver al aviso',
    actionFailed: 'No se pudo completar esta acción. Inténtalo de nuevo.',
  },
  serverIcon: {
    alt: 'Icono de {{serverName}}',
  },
  cropper: {
    alt: 'Icono del servidor para recortar',
    crop: 'Recortar',
    instructionLine1: 'Arrastra para seleccionar el área que quieres usar como icono del servidor.',
    instructionLine2: 'La imagen final será de 64×64 píxeles.',
    title: 'Recortar icono del servidor',
    toastDesc: 'El icono del servidor se ha recortado',
    toastTitle: 'Icono del servidor recortado',
  },
  clientLaunch: {
    minecraftExited: 'Minecraft se ha cerrado.',
    downloadingModpack: 'Descargando {{name}}',
    launchingClient: 'Iniciando el cliente',
    runningDesc:
      'Minecraft se está ejecutando. Esta ventana se cerrará en unos segundos. Cancelar detiene el proceso del cliente.',
    downloadingFilesDesc: 'Descargando los archivos del modpack desde CurseForge…',
    syncingModsDesc: 'Descargando y sincronizando mods…',
    startingDownload: 'Iniciando la descarga…',
    starting: 'Iniciando…',
    filesProgress: '{{done}}/{{total}} archivos',
  },
};
