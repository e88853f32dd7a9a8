/*
 * Gives the Spanish text for the time from creating a server to having it reachable, in three
 * top-level groups. serverStartup covers progress, console and errors, serverAddress covers what
 * players need in order to join, and tunnelLimit covers reusing a tunnel once the account can have
 * no more. Because the export has three groups and none is called startup, spreading it adds three
 * keys to the merged setup texts. Going on without a tunnel is worded as a choice in both the
 * first and the last group, with the consequence explained in tunnelWarningDesc.
 */
import type { Translated } from '../../catalogue';
import type { startup as english } from '../../en/setup/startup';

/**
 * stepProgress opens with dots because it continues another text: current 2 and total 5 give "...
 * (Paso 2/5)". bedrockJoinInstruction speaks of the IP address and port "anteriores", so it only
 * makes sense below those two values; Java players get a single address to paste. In tunnelLimit,
 * singular and plural are separate keys, as in useSelectedTunnel and useSelectedTunnels, and the
 * Auto variants tell the user that the tunnel of the other edition will be created for them.
 * Edition names and NetherNet stay untranslated. continueToDashboard exists in two groups, so a
 * new wording is needed in both.
 */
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
