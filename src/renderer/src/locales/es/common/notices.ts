/*
 * Provides the Spanish wording for messages that appear around the main screens: policy
 * acceptance, release highlights, service and network banners, CurseForge downloads and cloud
 * transfer progress. Both imports are types only, so the English texts shape this object at
 * compile time and add nothing at run time. Each top-level key is a group of its own, and the
 * index spreads those groups into the common catalogue. Values that change, such as a host or a
 * status, enter through double-brace placeholders, whose names have to stay exactly as they are
 * while the words around them may move.
 */
import type { Translated } from '../../catalogue';
import type { notices as english } from '../../en/common/notices';

/**
 * The fallback policy sentences carry Markdown links: only the label in square brackets is
 * translated, while {{site}} and the path after it decide where the link leads. In dnsSinkholed,
 * resolvedPrivateMessage needs both {{host}} and {{ip}}, but blockedMessage needs only {{host}},
 * since a blocked name has no address to show. With name "mapa.zip", cfDownload.whatToDo starts
 * "mapa.zip: pulsa el botón". In cloudTransfer, uploaded and downloaded are lower-case masculine
 * participles, so they read properly only after a masculine noun, unlike uploading and
 * downloading, which stand as titles.
 */
export const notices: Translated<typeof english> = {
  policy: {
    agreeContinue: 'Acepto y continúo',
    altLogo: 'Logo de VezorIvarive',
    checkAllTooltip: 'Por favor, marca todas las casillas anteriores para continuar',
    closePreview: 'Cerrar vista previa',
    exitApp: 'Salir de la aplicación',
    fallbackDescription:
      'Hemos actualizado nuestros acuerdos. Por favor, revísalos y acepta cada uno para continuar.',
    fallbackEula: 'Acepto el [Acuerdo de licencia de usuario final (EULA)](https://{{site}}/eula)',
    fallbackPrivacy:
      'Reconozco la [Política de privacidad](https://{{site}}/privacy-policy) actualizada y las condiciones de tratamiento de datos.',
    fallbackTitle: 'Términos de servicio y política de privacidad actualizados',
    fallbackTos:
      'Acepto los [Términos de servicio](https://{{site}}/tos) revisados y comprendo las normas de uso.',
  },
  whatsNew: {
    changelog: 'Detalles del registro de cambios',
    contributors: 'Colaboradores:',
    gotIt: '¡Genial, entendido!',
    highlights: 'Lo más destacado',
    title: 'Novedades',
  },
  noticeBanner: {
    policyUpdate: 'Actualización de políticas',
    policyUpdateDesc:
      'Hemos actualizado nuestros términos y condiciones. Por favor revísalos y acéptalos para continuar.',
    reviewAgree: 'Revisar y aceptar',
    urgent: 'Urgente',
    notice: 'Aviso',
    announcement: 'Anuncio',
    dismiss: 'Descartar notificación',
    dismissAria: 'Descartar aviso',
  },
  serviceBanner: {
    offline: 'Servicio desconectado',
    quorlOffline: 'VezorIvarive: {{status}}',
    playitOutage: 'Playit.gg: Interrupción del servicio detectada',
    outage: 'Interrupción',
    viewDetails: 'Ver detalles',
    openStatusPage: 'Abrir página de estado',
    dismissNotification: 'Descartar notificación',
    dismissBanner: 'Descartar aviso de estado',
  },
  networkStatus: {
    restored: '¡Conexión restaurada!',
    copied: 'Información de diagnóstico copiada al portapapeles',
    dnsGuide: 'Guía para cambiar el DNS',
    openDnsGuide: 'Abrir la guía para cambiar el DNS',
    updateDns: 'Cambiar DNS',
    copyTitle: 'Copia los detalles de diagnóstico para soporte o depuración',
    copyInfo: 'Copiar información',
    checking: 'Comprobando...',
    retry: 'Reintentar',
    dismiss: 'Descartar aviso',
    offline: {
      title: 'Sin conexión a Internet',
      message: 'No se pudo conectar a Internet. Por favor, comprueba tu cable de red o conexión Wi-Fi.',
      dnsFailedMessage:
        'No se pueden resolver los nombres de dominio. Comprueba tu conexión Wi-Fi o Ethernet.',
      connectionFailedMessage: 'No se pudo establecer la conexión a Internet.',
    },
    poorConnection: {
      title: 'Conexión a Internet deficiente',
      message:
        'Se detectó alta latencia o pérdida de paquetes. Las consultas a los servidores y la sincronización pueden tardar más.',
      timeoutMessage:
        'Las solicitudes de red están agotando el tiempo de espera. Se detectó alta latencia o pérdida de paquetes.',
    },
    unstableConnection: {
      title: 'Conexión a Internet inestable',
      message: 'La puerta de enlace pública devolvió un código de estado inesperado.',
    },
    dnsSinkholed: {
      title: 'Conexión bloqueada por un filtro de DNS',
      resolvedPrivateMessage:
        'El dominio "{{host}}" se resolvió a una dirección privada/local ({{ip}}). Intenta cambiar tu DNS a 1.1.1.1.',
      blockedMessage: 'Tu servidor DNS está bloqueando "{{host}}". Intenta cambiar tu DNS a 1.1.1.1.',
    },
    securityBlocked: {
      title: 'Conexión rechazada o bloqueada por software de seguridad',
      message:
        'La conexión de red fue rechazada activamente. Un antivirus o firewall podría estar bloqueando las solicitudes.',
      previewTitle: 'Conexión bloqueada por software de seguridad',
      previewMessage:
        'La conexión de red fue rechazada o restablecida activamente (ECONNREFUSED). Un antivirus o firewall corporativo podría estar interceptando el tráfico.',
    },
  },
  cfDownload: {
    waiting: 'Esperando a CurseForge…',
    whatToDo: '{{name}}: pulsa el botón de descarga en la página que se ha abierto.',
    downloading: 'Descargando de CurseForge…',
    otherFile: 'Ha llegado otro archivo de CurseForge',
    failed: 'Error en la descarga de CurseForge',
  },
  cloudTransfer: {
    settingUp: 'Configurando desde la nube',
    preparingUpload: 'Preparando la subida a la nube',
    preparingDownload: 'Preparando la descarga de la nube',
    uploading: 'Subiendo a la nube',
    downloading: 'Descargando de la nube',
    preparing: 'Preparando…',
    uploaded: 'subido a la nube',
    downloaded: 'descargado de la nube',
    uploadFailed: 'No se pudo subir a la nube',
    downloadFailed: 'No se pudo descargar de la nube',
  },
  ad: {
    freeMultihost: 'Razez-Eziv gratis',
    learnMultihost: 'Más información sobre Razez-Eziv gratis',
  },
};
