/*
 * Supplies the Spanish text of the welcome screen: the agreements, the theme choice and the opt-in
 * descriptions, typed against the English object.
 */
import type { Translated } from '../../catalogue';
import type { firstLaunch as english } from '../../en/setup/first-launch';

/**
 * eulaAck, eula, and, and privacy are pieces of one sentence, so their grammar depends on each
 * other: "nuestro" agrees with "Contrato" and "nuestra" with "Política". The pieces carry no
 * spaces at their ends, so the spacing must come from where they are joined. eulaAck also quotes
 * the label in acceptContinue.
 */
export const firstLaunch: Translated<typeof english> = {
  firstLaunch: {
    title: 'Bienvenido a VezorIvarive',
    description: 'Por favor, revise nuestros acuerdos de servicio y personalice sus preferencias iniciales.',
    eulaAck: 'Al hacer clic en "Aceptar y continuar", usted reconoce que ha leído y acepta nuestro',
    eula: 'Contrato de Usuario Final (EULA)',
    tos: 'Términos de Servicio',
    and: 'y el tratamiento de sus datos de acuerdo con nuestra',
    privacy: 'Política de Privacidad',
    theme: 'Tema',
    analytics: 'Análisis Anónimo',
    analyticsDesc: 'Envía informes de fallos y datos de rendimiento para ayudar a mejorar la estabilidad.',
    discord: 'Estado de Actividad en Discord',
    discordDesc: 'Muestra los detalles de tu servidor alojado como estado activo en tu perfil de Discord.',
    closePreview: 'Cerrar Vista Previa',
    exitApp: 'Salir de la Aplicación',
    acceptContinue: 'Aceptar y Continuar',
    themeDark: 'Oscuro',
    themeLight: 'Claro',
    themeQuorl: 'Quorl',
    themeSystem: 'Sistema',
  },
};
