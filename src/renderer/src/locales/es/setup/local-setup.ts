/*
 * Provides the Spanish text for configuring a local server: the Java check, the choice of folder
 * and name, and the prompt to keep that folder as the default. The nested saveLocation group holds
 * the validation errors and toasts for the folder. No string here has a placeholder, so each can
 * be shown as it stands.
 */
import type { Translated } from '../../catalogue';
import type { localSetup as english } from '../../en/setup/local-setup';

/**
 * Two kinds of failure are kept apart. javaIncompatible and errorServerExists report a check that
 * gave a negative answer, while javaVerifyFailed and errorValidatingPath report a check that could
 * not be completed, so the user is not told that the choice itself is bad. Missing input has three
 * wordings: folder and name together, name alone, folder alone. "guardarla" in saveDefaultYes is
 * feminine because it refers to "ubicación" in the prompt.
 */
export const localSetup: Translated<typeof english> = {
  localSetup: {
    dialogTitle: 'Configura tu Servidor',
    dialogDescription: 'Configura los ajustes de tu servidor de Minecraft',
    javaSectionTitle: 'Selección de Java',
    javaIncompatible: 'La versión de Java no es compatible con este servidor.',
    javaVerifyFailed: 'No se pudo verificar la compatibilidad de Java.',
    locationSectionTitle: 'Ubicación del servidor',
    setupServerButton: 'Configurar servidor',
    failedToSetUpServer: 'No se pudo configurar el servidor',
    failedToStartSetup: 'No se pudo iniciar la configuración del servidor',
    saveLocation: {
      errorSelectDirAndName: 'Por favor, selecciona un directorio válido e introduce un nombre de servidor',
      errorServerNameEmpty: 'El nombre del servidor no puede estar vacío',
      errorSelectValidDir: 'Por favor, selecciona un directorio válido',
      errorDirNotExist: 'El directorio seleccionado no existe. Por favor, elige una carpeta existente.',
      errorServerExists:
        'Ya existe un servidor en esta ubicación. Por favor, elige una ruta o un nombre de servidor diferente.',
      errorValidatingPath: 'Error al validar la ruta. Por favor, inténtalo de nuevo.',
      dialogSelectDirTitle: 'Seleccionar el directorio del servidor',
      dialogSelectDirButton: 'Seleccionar',
      toastFailedSelectDir: 'No se pudo seleccionar el directorio',
      toastFailedSelectDirDesc: 'No se pudo seleccionar el directorio. Por favor, inténtalo de nuevo.',
      toastDefaultLocationSaved: 'Ubicación predeterminada guardada',
      toastDefaultLocationSavedDesc: 'Esta ubicación se usará como predeterminada para nuevos servidores.',
      toastFailedSaveLocation: 'No se pudo guardar la ubicación',
      toastFailedSaveLocationDesc: 'No se pudo guardar esta ubicación como predeterminada.',
      toastFailedInitDir: 'No se pudo preparar el directorio predeterminado.',
      toastFailedInitDirDesc: 'No se pudo preparar el directorio predeterminado.',
      noDirSelected: 'Ningún directorio seleccionado',
      saveDefaultPrompt: '¿Guardar esta ubicación como predeterminada?',
      saveDefaultYes: 'Sí, guardarla',
      saveDefaultNo: 'No, gracias',
      browseAria: 'Cambiar la ubicación de guardado',
    },
  },
};
