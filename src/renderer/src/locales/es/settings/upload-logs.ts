/*
 * Holds the Spanish wording for uploading diagnostic logs: what the upload contains, the privacy
 * notice, progress, and the success and failure messages. The English object is imported as a type
 * only, so it shapes this one at compile time and adds nothing at run time.
 */
import type { Translated } from '../../catalogue';
import type { uploadLogs as english } from '../../en/settings/upload-logs';

/**
 * The 30 days of inactivity are written out in both privacyDesc and successExplanation, so a new
 * expiry period means editing the two together. latest.log is a file name and stays untranslated.
 * The name placeholder in specServerLog must keep its spelling: with name "Survival" the line
 * reads "Registro del servidor activo (Survival / latest.log)".
 */
export const uploadLogs: Translated<typeof english> = {
  uploadLogs: {
    copied: 'Copiado',
    copy: 'Copiar',
    copyFailed: 'No se pudo copiar el enlace',
    description:
      'Sube registros de diagnóstico al Servicio de Registros de VezorIvarive para compartirlos con el equipo de soporte.',
    done: 'Listo',
    failedToastTitle: 'Error al subir',
    goToDiscord: 'Ir a Discord',
    includeServerLog: 'Incluir registro del servidor actual (latest.log)',
    includeServerLogDesc: 'Adjunta el archivo latest.log del servidor actual a este informe de diagnóstico.',
    linkCopied: '¡Enlace de soporte copiado al portapapeles!',
    openBrowser: 'Abrir en el navegador',
    privacyDesc:
      'No se incluyen contraseñas, tokens de cuentas privadas ni archivos confidenciales del servidor. El enlace generado no está listado y caduca tras 30 días de inactividad.',
    privacyTitle: 'Aviso de privacidad',
    specConsole: 'Consola de la aplicación y salida de la terminal',
    specPlayit: 'Registros de red del agente de Playit',
    specServerLog: 'Registro del servidor activo ({{name}} / latest.log)',
    specSystem: 'Especificaciones del sistema (SO, CPU, RAM, espacio en disco)',
    specWizard: 'Informe de instalación del asistente y diagnósticos de configuración',
    successExplanation:
      'Comparte este enlace con el equipo de soporte o ayudantes de la comunidad en Discord. El enlace caduca tras 30 días de inactividad.',
    successHeading: '¡Registros subidos correctamente!',
    successToastDesc: 'Se generó un enlace de soporte para compartir.',
    successToastTitle: '¡Registros de la aplicación subidos correctamente!',
    title: 'Subir registros de la aplicación VezorIvarive',
    upload: 'Subir',
    uploading: 'Subiendo...',
    uploadFailedDesc: 'No se pudieron cargar los registros de la aplicación',
    whatIncluded: 'Qué se incluirá:',
  },
};
