import type { Translated } from '../../catalogue';
import type { startup as english } from '../../en/setup/startup';

export const startup: Translated<typeof english> = {
  serverStartup: {
    hideConsole: 'Ocultar consola',
    showConsole: 'Mostrar consola',
    consoleTitle: 'Consola del servidor',
    scrollToBottom: 'Desplazarse hasta el final',
    waitingForOutput: 'Esperando la salida del servidor...',
    errorPrefix: 'ERROR: {{text}}',
    stepProgress: '... (Paso {{current}}/{{total}})',
    title: 'Configurando tu servidor',
    preparingFiles: 'Preparando los archivos del servidor...',
    createdWithoutTunnelTitle: 'Servidor creado sin un túnel',
    continueToDashboard: 'Continuar al panel',
    error: {
      jarDownloadFailedTitle: 'Error al descargar el archivo JAR',
      tunnelAllocationFailedTitle: 'Error al asignar el túnel',
      setupFailedTitle: 'Error en la configuración del servidor',
      launchFailedTitle: 'Error al iniciar el servidor',
      jarDownloadFailedDesc:
        'No se pudo descargar el archivo JAR del servidor. Esto podría deberse a problemas de red o a la falta de disponibilidad del servidor.',
      tunnelAllocationFailedDesc:
        'No se pudo aprovisionar un túnel de Playit.gg. Puedes reintentar la asignación del túnel o continuar sin él.',
      generalDesc:
        'Ocurrió un problema al configurar tu servidor. Puedes intentarlo de nuevo o consultar la salida de la consola.',
      retryDownload: 'Reintentar descarga',
      tryAgain: 'Intentar de nuevo',
      otherCausesDetected: 'Otras causas posibles detectadas:',
    },
    continueWithoutTunnel: 'Continuar sin túnel',
    tunnelWarningTitle: '¿Continuar sin túnel?',
    tunnelWarningDesc:
      'Continuar sin un túnel significa que nadie fuera de tu red local podrá unirse a menos que configures el reenvío de puertos en tu router o crees un túnel más tarde en el administrador de túneles.',
    retryTunnel: 'Reintentar túnel',
    continue: 'Continuar',
    stages: {
      'Preparing server files': 'Preparando los archivos del servidor',
      'Starting Minecraft server': 'Iniciando el servidor de Minecraft',
      'Downloading Java': 'Descargando Java',
      'Extracting Java': 'Extrayendo Java',
      'Starting server preparation': 'Comenzando la preparación del servidor',
      'Creating directories': 'Creando carpetas',
      'Downloading server': 'Descargando el servidor',
      'Preparation complete': 'Preparación completada',
      'Starting server': 'Iniciando el servidor',
      'Preparing spawn area': 'Preparando la zona de aparición',
      'Minecraft server is ready': 'El servidor de Minecraft está listo',
    },
    causes: {
      download_error: {
        title: 'Error de descarga',
        description:
          'Un archivo necesario no se pudo descargar o llegó incompleto. Comprueba tu conexión a internet e inténtalo de nuevo.',
      },
      disk_full: {
        title: 'El disco está lleno',
        description:
          'No hay espacio libre suficiente en el disco para crear este servidor. Libera espacio e inténtalo de nuevo.',
      },
      java_not_found: {
        title: 'No se encontró Java',
        description:
          'No se encontró Java en la ruta configurada. Asegúrate de que Java esté instalado y comprueba su ruta en los ajustes del servidor.',
      },
      java_version_mismatch: {
        title: 'Versión de Java incorrecta',
        description:
          'Es posible que la versión de Java instalada no sea compatible con esta versión de Minecraft o con el cargador de mods. Comprueba la versión de Java en los ajustes del servidor.',
      },
      port_conflict: {
        title: 'El puerto ya está en uso',
        description:
          'Parece que otra aplicación usa el puerto que necesita este servidor. Cambia el puerto en los ajustes o cierra esa aplicación.',
      },
      out_of_memory: {
        title: 'Memoria insuficiente',
        description:
          'Es posible que el servidor se haya quedado sin memoria, o que se le haya asignado más RAM de la que este equipo puede dar. Reduce la RAM en los ajustes del servidor.',
      },
      permission_denied: {
        title: 'Permiso denegado',
        description:
          'Se bloqueó la creación o modificación de un archivo. Suele deberse a los permisos de la carpeta o al antivirus: elige otra carpeta para el servidor o ejecuta la aplicación como administrador.',
      },
      resource_busy: {
        title: 'El archivo está en uso',
        description:
          'Otro proceso bloquea un archivo necesario, a menudo el antivirus o un servidor que sigue en marcha. Cierra otras aplicaciones e inténtalo de nuevo.',
      },
      missing_file: {
        title: 'Falta un archivo',
        description:
          'No se encontró un archivo necesario. Es posible que una descarga quedara incompleta: inténtalo de nuevo.',
      },
      mc_server_error: {
        title: 'Error del servicio del servidor',
        description:
          'El servicio que administra el servidor tuvo un error interno. Suele ser el antivirus u otro proceso que mantiene abierto un archivo: excluye la carpeta del servidor de los análisis e inténtalo de nuevo.',
      },
      process_terminated: {
        title: 'La configuración se interrumpió',
        description:
          'El proceso terminó antes de completarse. Puede ocurrir si se cerró la aplicación o se cortó una descarga. Inténtalo de nuevo.',
      },
      version_not_found: {
        title: 'Versión de Minecraft no disponible',
        description:
          'No se encontró la versión de Minecraft elegida para este tipo de servidor. Quizá aún no se haya publicado: prueba con otra versión.',
      },
      timeout: {
        title: 'El inicio tardó demasiado',
        description:
          'El servidor tardó demasiado en iniciarse. Puede ocurrir en equipos lentos o con modpacks grandes: inténtalo de nuevo.',
      },
    },
    fallbackErrorTitle: 'Ocurrió un error',
    fallbackErrorDesc:
      'Ocurrió un error al configurar tu servidor. Puedes intentarlo de nuevo o contactar al soporte si el problema persiste.',
  },
  serverAddress: {
    copiedToast: '¡Copiado!',
    javaEdition: 'Java Edition',
    serverAddress: 'Dirección del servidor',
    javaCopiedDesc: 'Dirección del servidor Java copiada al portapapeles',
    copy: 'Copiar',
    javaJoinInstruction:
      'Cualquier jugador de Java Edition puede pegar esta dirección en la pestaña Multijugador, Añadir servidor de Minecraft para unirse.',
    bedrockEdition: 'Bedrock Edition',
    ipAddress: 'Dirección IP',
    bedrockIpCopiedDesc: 'Dirección IP de Bedrock copiada al portapapeles',
    port: 'Puerto',
    bedrockPortCopiedDesc: 'Puerto de Bedrock copiado al portapapeles',
    bedrockJoinInstruction:
      'Los jugadores de Bedrock Edition pueden conectarse usando la dirección IP y el puerto anteriores en el menú Añadir servidor de su juego.',
    noAddressTitle: 'No hay dirección de servidor disponible',
    noAddressDesc:
      'No se pudo encontrar ninguna dirección de servidor. Verifica el estado de tu servidor o inténtalo de nuevo más tarde.',
    continueToDashboard: 'Continuar al panel',
  },
  tunnelLimit: {
    title: 'Límite de Túnel Alcanzado',
    desc: 'Has alcanzado el número máximo de túneles. Puedes vincular un túnel existente o iniciar el servidor sin un túnel.',
    descGeyser:
      'Has alcanzado el número máximo de túneles. Selecciona túneles existentes para reutilizarlos o inicia el servidor sin túneles.',
    startWithoutTunnel: 'Iniciar sin un túnel',
    startWithoutTunnelDesc: 'Para usar el servidor, asigna un túnel más tarde en la pestaña de Túneles.',
    javaTunnels: 'Túneles Java',
    bedrockTunnels: 'Túneles Bedrock',
    selectJavaTunnel: 'Selecciona un túnel Java para reutilizar',
    selectJavaTunnelBedrockAuto:
      'Selecciona un túnel Java para reutilizar (el túnel Bedrock se creará automáticamente)',
    selectBedrockTunnel: 'Selecciona un túnel Bedrock para reutilizar',
    selectBedrockTunnelJavaAuto:
      'Selecciona un túnel Bedrock para reutilizar (el túnel Java se creará automáticamente)',
    noAvailableJavaTunnels: 'No hay túneles Java disponibles.',
    noAvailableBedrockTunnels: 'No hay túneles Bedrock disponibles.',
    noAvailableTunnels: 'No hay túneles disponibles.',
    columnType: 'Tipo',
    columnLinkedServer: 'Servidor Vinculado',
    columnAddress: 'Dirección',
    columnPort: 'Puerto',
    columnStatus: 'Estado',
    typeNetherNet: 'NetherNet',
    typeRawUdp: 'UDP Bruto',
    typeVoice: 'Voz',
    typeJava: 'Java (TCP)',
    noServerLinked: 'Ningún servidor vinculado',
    inUse: '(En Uso)',
    pending: 'Pendiente...',
    enabled: 'Habilitado',
    disabled: 'Deshabilitado',
    useSelectedTunnel: 'Usar Túnel Seleccionado',
    useSelectedTunnels: 'Usar Túneles Seleccionados',
    startWithoutTunnelShort: 'Iniciar Sin Túnel',
    confirmTitle: 'Confirmar Cambio de Túnel',
    confirmInUse: 'El túnel que seleccionó está actualmente en uso por {{name}}.',
    confirmMove: '¿Estás seguro de que quieres mover el túnel del servidor activo?',
    confirm: 'Confirmar',
    failedToUseTunnel: 'Error al usar el túnel',
    anotherServer: 'Otro servidor',
  },
};
