/*
 * Spanish labels and descriptions for the app's settings: closing and startup behaviour, themes,
 * the folder for new servers, and a notice for settings that cannot be read. The texts are nested
 * by section, and the type comes from the English table, so the nesting has to match it as well as
 * the keys.
 */
import type { enSettings } from '../en/settings';
import type { Translated } from '../normalizeResource';

/**
 * The trailing colons in onClose, openOnStartup and serversDirectory belong to the text, so a
 * layout that adds its own would show two. closeToTray, fullyQuit and askOnClose are short because
 * they read as answers to onClose.
 */
export const esSettings: Translated<typeof enSettings> = {
  appBehavior: {
    closeToTray: 'Cerrar a la bandeja del sistema',
    fullyQuit: 'Salir por completo',
    askOnClose: 'Preguntar',
    onClose: 'Al cerrar la aplicación:',
    onCloseDescription: 'Al salir se detienen todos los servidores en ejecución',
    openOnStartup: 'Iniciar VezorIvarive al iniciar el sistema:',
    openOnStartupDescription:
      'Inicia VezorIvarive minimizado en la bandeja del sistema cuando enciendas tu computadora',
  },
  theme: {
    title: 'Tema',
    classicQuorl: 'Quorl Clásico',
    light: 'Claro',
    dark: 'Oscuro',
    halloweenLight: 'Halloween Claro',
    halloweenDark: 'Halloween Oscuro',
    christmasLight: 'Navidad Clara',
    christmasDark: 'Navidad Oscura',
    catppuccinMocha: 'Catppuccin Mocha',
    systemTheme: 'Tema del Sistema',
  },
  defaultDirectories: {
    serversDirectory: 'Directorio de Servidores:',
    serversDirectoryDescription: 'Aquí se guardan los servidores nuevos',
  },
  unavailable: {
    title: 'No se puede leer tu configuración',
    description: 'La aplicación no ha podido abrirla. Inténtalo de nuevo en un momento.',
  },
};
