/*
 * Provides the Spanish wording for the frame of the application: the sidebar, the typed path
 * prompt, the shutdown warning, the question asked on closing, and the update messages. Most
 * groups only label controls, but the closing and update texts also tell the user what will happen
 * to running servers, so their meaning matters more than their style. The typed path texts serve a
 * computer whose system file dialog cannot open, which is why they ask for a path to be written or
 * pasted. Its closing texts share their wording with the flat 'closeBehavior.*' keys in
 * es/common.ts.
 */
import type { Translated } from '../../catalogue';
import type { shell as english } from '../../en/common/shell';

/**
 * Some limits are written into the words: installationLimitDesc says 3 servers and help names the
 * F1 key, so neither follows a change in code. noTrayDescription covers desktops without a tray,
 * where the window is minimized and servers keep running. {{names}} follows a colon: "Aldea, Isla"
 * gives "Todavía se está creando: Aldea, Isla." The update texts add the "v" themselves, so
 * version "2.4.0" shows "v2.4.0", and a value that already had one would show two. ready means
 * installation waits for the next close, whereas installed means closing and reopening is enough.
 */
export const shell: Translated<typeof english> = {
  sidebar: {
    home: 'Inicio',
    itemShop: 'Tienda de ítems',
    publicServerList: 'Lista de servidores públicos',
    createServer: 'Crear servidor',
    settings: 'Configuración',
    help: 'Ayuda y soporte (F1)',
    minecraftAccount: 'Cuenta de Minecraft',
    quorlAccount: 'Cuenta de VezorIvarive',
    minecraftAccountError: 'Error de la cuenta de Minecraft',
    account: 'Cuenta',
    signIn: 'Iniciar sesión',
    couldNotOpenItemShop: 'No se pudo abrir la tienda de ítems',
    installationLimitReached: 'Límite de instalación alcanzado',
    installationLimitDesc:
      'Solo puedes instalar hasta 3 servidores al mismo tiempo. Espera a que finalice una instalación existente.',
    signedOut: 'Sesión cerrada',
    signedOutDesc: 'Has cerrado sesión correctamente.',
    noMinecraftAccountLinked: 'No hay ninguna cuenta de Minecraft vinculada',
    signOut: 'Cerrar sesión',
    profile: 'Perfil',
    servers: 'Servidores',
    tryAgainLater: 'Inténtalo de nuevo más tarde',
    addAccount: 'Agregar cuenta',
    addMinecraftAccount: 'Agregar cuenta de Minecraft',
    signOutFailed: 'No se pudo cerrar sesión',
    seasonalUnlocked: 'Temas estacionales desbloqueados',
    seasonalLocked: 'Temas estacionales bloqueados',
    seasonalUnlockedDesc: 'Los temas de Halloween y Navidad ya están disponibles en Configuración.',
    seasonalLockedDesc: 'Los temas estacionales solo vuelven a estar disponibles durante su temporada.',
    expand: 'Expandir',
    collapse: 'Contraer',
    navigation: 'Navegación principal',
  },
  typedPath: {
    description:
      'El diálogo de archivos del sistema no se puede abrir en este equipo. Escribe o pega la ruta.',
    label: 'Ruta',
    choose: 'Elegir',
  },
  shutdown: {
    unheard: 'Detén tus servidores antes de apagar',
    unheardDescription:
      'Este equipo no deja que VezorIvarive guarde los mundos al apagarse o al cerrar la sesión. Detén antes tus servidores.',
  },
  closeBehavior: {
    default: 'Predeterminado',
    trayTitle: 'Cerrar a la bandeja del sistema',
    trayDescription:
      'Mantén la aplicación ejecutándose en segundo plano y conserva todas las conexiones de los servidores',
    noTrayDescription:
      'Este escritorio no tiene bandeja del sistema: la ventana se minimiza, y la aplicación y tus servidores siguen funcionando',
    trayTooltip:
      'La aplicación se minimizará en la bandeja del sistema y continuará ejecutándose. Tus servidores de Minecraft se mantendrán en línea y accesibles.',
    quitTitle: 'Salir por completo',
    quitDescription: 'Cierra la aplicación por completo y detén todos los servidores en ejecución',
    quitTooltip:
      'La aplicación se cerrará por completo y todos los servidores de Minecraft se detendrán. Los jugadores serán desconectados.',
    title: '¿Qué debe ocurrir al cerrar la aplicación?',
    description:
      'Elige cómo debe comportarse VezorIvarive cuando haces clic en el botón de cerrar. Puedes cambiar esta preferencia más tarde en la configuración.',
    remember: 'Esta elección se recordará para sesiones futuras',
    continue: 'Continuar',
    unfinishedTitle: '¿Salir durante la creación?',
    unfinishedDescription:
      'Todavía se está creando: {{names}}. Si sales ahora, no quedará nada y tendrás que empezar de nuevo.',
    quitAnyway: 'Salir de todos modos',
    wait: 'Seguir creando',
  },
  update: {
    copySuccess: '¡Comando copiado al portapapeles!',
    copyFailed: 'No se pudo copiar el comando',
    failed: 'Error al actualizar: {{error}}',
    startFailed: 'No se pudo iniciar la actualización: {{error}}',
    manual: 'O descárgala manualmente:',
    packageManager: 'Selecciona tu gestor de paquetes para ver el comando de actualización:',
    direct: 'O descárgala directamente:',
    copied: 'Copiado',
    copy: 'Copiar',
    copyCommand: 'Copiar comando',
    detectedManager: 'Detectado: {{manager}}',
    dialogDescription: 'Una nueva versión de VezorIvarive está disponible para tu sistema.',
    dialogTitle: 'Actualización disponible',
    directDisabledNotice:
      'Las actualizaciones automáticas en segundo plano están desactivadas actualmente. Haz clic abajo para descargar e instalar esta actualización ahora.',
    failedHereNotice:
      'Esta versión no se pudo instalar o iniciar en este ordenador, así que se mantiene la actual. Puedes descargarla y probarla otra vez.',
    tryAgain: 'Probar esta versión otra vez',
    dismissRemindLater: 'Descartar / Recordar más tarde',
    downloadMacInstaller: 'Descargar el instalador para macOS',
    goToDownloads: 'Ir a descargas',
    homebrewCask: 'Cask de Homebrew',
    installedVersion: 'Versión instalada',
    latestVersion: 'Última versión',
    macNotice:
      'VezorIvarive para macOS se puede actualizar a través de Homebrew o descargando el instalador más reciente desde nuestro sitio web.',
    runInTerminal: 'Ejecuta en la terminal:',
    startingUpdate: 'Iniciando la actualización...',
    updateNow: 'Actualizar VezorIvarive ahora',
    viewChangelog: 'Ver registro de cambios',
    ready: 'VezorIvarive v{{version}} está listo',
    readyDesc: 'Se instalará la próxima vez que cierres la aplicación.',
    installed: 'VezorIvarive v{{version}} está instalado',
    installedDesc: 'Cierra la aplicación y vuelve a abrirla para usarlo.',
    removed: 'VezorIvarive se ha eliminado de este equipo',
    removedDesc:
      'Los servidores en marcha siguen hasta que cierres la aplicación. Para iniciar otros, vuelve a instalarla.',
  },
  updateScreen: {
    body: 'Espera mientras instalamos la última versión...',
    heading: 'La aplicación se está actualizando, un momento',
    logoAlt: 'Logo de VezorIvarive',
  },
};
