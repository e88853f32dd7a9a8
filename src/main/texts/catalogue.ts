/*
 * Holds the texts that the host shows outside its window, in English and Spanish. The English
 * object defines the keys, and a type derived from it makes the compiler demand the same keys of
 * the Spanish one. text() picks a catalogue by language, then a text by key, and replaces each
 * {{name}} with a value from its caller. A new text therefore goes into both objects, with the
 * same placeholder names.
 */
import type { Language } from '#shared/texts/languages';

/**
 * `as const` keeps each text as a literal type, from which the types in index.ts read the
 * placeholder names. So text('main.tray.serversOnlineOne') does not compile without { count },
 * while text('main.tray.quit') accepts no values. With plain strings, no placeholder would be
 * found, and calls that pass values would be rejected. text() has no plural rule, which is why
 * singular and plural are separate keys.
 */
export const ENGLISH = {
  'main.tray.tooltip': 'VezorIvarive - Minecraft Server Manager',
  'main.tray.goToDashboard': 'Go to Dashboard',
  'main.tray.serversOnlineOne': '{{count}} Server Online',
  'main.tray.serversOnlineOther': '{{count}} Servers Online',
  'main.tray.noServersRunning': 'No servers running',
  'main.tray.quit': 'Quit',
  'main.sessionEnd.savingWorlds': 'Saving your Minecraft worlds. This takes a moment.',
  'main.serverDirectory.invalidPath': 'Invalid path',
  'main.serverDirectory.pathMustBeAbsolute': 'Path must be absolute',
  'main.serverDirectory.selectServerFolder': 'Select Server Folder',
  'main.serverDirectory.invalidServerLocation': 'Invalid Server Location',
  'main.serverDirectory.cannotSaveInSystem':
    'You cannot save servers inside system, Documents, or app folders (blocked: {{label}}). Please choose a local folder (for example: C:/VezorIvarive or your user folder outside Documents).',
  'main.forbiddenDirectory.cloudSyncedFolder': 'Cloud-synced folder',
  'main.forbiddenDirectory.pathWithSpaces':
    'Path containing spaces (folders with spaces cause script and mod incompatibilities)',
  'main.forbiddenDirectory.programFiles': 'Program Files',
  'main.forbiddenDirectory.programFilesX86': 'Program Files (x86)',
  'main.forbiddenDirectory.programData': 'ProgramData',
  'main.forbiddenDirectory.windowsFolder': 'Windows folder',
  'main.forbiddenDirectory.tempFolder': 'Temp folder',
  'main.forbiddenDirectory.documentsFolder': 'Documents folder',
  'main.forbiddenDirectory.appInstallationFolder': 'Application installation folder',
  'main.fileDialog.selectModpack': 'Select Server (.mrpack) or Server Pack (.zip)',
  'main.fileDialog.noFileSelected': 'No file selected',
  'main.fileDialog.modrinthIndexNotFound': 'modrinth.index.json not found',
  'main.worldDialog.selectWorldFolder': 'Select Minecraft World Folder',
  'main.worldDialog.importWorld': 'Import Minecraft World',
  'main.worldDialog.importButton': 'Import',
  'main.modpackDialog.selectModpack': 'Select Modpack (.zip/.mrpack)',
  'main.modpackDialog.selectModpackMessage': 'Select a modpack file (.zip/.mrpack)',
  'main.modpackDialog.selectModpackButton': 'Select Modpack',
  'main.javaDialog.selectJava': 'Select Java Executable or Folder',
  'main.javaDialog.noJavaSelected': 'No Java executable or folder selected',
} as const;

/**
 * Takes over only the keys. The values are plain strings, so a translation that lacks a
 * placeholder still compiles; texts.rules.test.ts compares the placeholders instead.
 */
type Catalogue = Readonly<Record<keyof typeof ENGLISH, string>>;

/**
 * The annotation rejects a missing key as well as one that English lacks. The names in double
 * braces are not translated, because text() looks them up in the values of its caller:
 * {{etiqueta}} in place of {{label}} would show the word "undefined".
 */
const SPANISH: Catalogue = {
  'main.tray.tooltip': 'VezorIvarive - Gestor de Servidores Minecraft',
  'main.tray.goToDashboard': 'Ir al Panel',
  'main.tray.serversOnlineOne': '{{count}} Servidor en línea',
  'main.tray.serversOnlineOther': '{{count}} Servidores en línea',
  'main.tray.noServersRunning': 'No hay servidores en ejecución',
  'main.tray.quit': 'Salir',
  'main.sessionEnd.savingWorlds': 'Guardando tus mundos de Minecraft. Tardará un momento.',
  'main.serverDirectory.invalidPath': 'Ruta inválida',
  'main.serverDirectory.pathMustBeAbsolute': 'La ruta debe ser absoluta',
  'main.serverDirectory.selectServerFolder': 'Seleccionar Carpeta de Servidor',
  'main.serverDirectory.invalidServerLocation': 'Ubicación de Servidor Inválida',
  'main.serverDirectory.cannotSaveInSystem':
    'No se pueden guardar servidores dentro de carpetas del sistema, Documentos o de la aplicación (bloqueado: {{label}}). Elija una carpeta local (por ejemplo: C:/VezorIvarive o su carpeta de usuario fuera de Documentos).',
  'main.forbiddenDirectory.cloudSyncedFolder': 'Carpeta sincronizada en la nube',
  'main.forbiddenDirectory.pathWithSpaces':
    'Ruta con espacios (las carpetas con espacios causan incompatibilidades en scripts y mods)',
  'main.forbiddenDirectory.programFiles': 'Archivos de Programa',
  'main.forbiddenDirectory.programFilesX86': 'Archivos de Programa (x86)',
  'main.forbiddenDirectory.programData': 'ProgramData',
  'main.forbiddenDirectory.windowsFolder': 'Carpeta de Windows',
  'main.forbiddenDirectory.tempFolder': 'Carpeta Temporal',
  'main.forbiddenDirectory.documentsFolder': 'Carpeta de Documentos',
  'main.forbiddenDirectory.appInstallationFolder': 'Carpeta de instalación de la aplicación',
  'main.fileDialog.selectModpack': 'Seleccionar Servidor (.mrpack) o Paquete de Servidor (.zip)',
  'main.fileDialog.noFileSelected': 'Ningún archivo seleccionado',
  'main.fileDialog.modrinthIndexNotFound': 'modrinth.index.json no encontrado',
  'main.worldDialog.selectWorldFolder': 'Seleccionar Carpeta de Mundo de Minecraft',
  'main.worldDialog.importWorld': 'Importar Mundo de Minecraft',
  'main.worldDialog.importButton': 'Importar',
  'main.modpackDialog.selectModpack': 'Seleccionar Modpack (.zip/.mrpack)',
  'main.modpackDialog.selectModpackMessage': 'Seleccionar un archivo de modpack (.zip/.mrpack)',
  'main.modpackDialog.selectModpackButton': 'Seleccionar Modpack',
  'main.javaDialog.selectJava': 'Seleccionar Ejecutable de Java o Carpeta',
  'main.javaDialog.noJavaSelected': 'Ningún ejecutable de Java o carpeta seleccionado',
};

/**
 * A language added to Language does not compile until it has a catalogue here.
 */
export const CATALOGUES: Readonly<Record<Language, Catalogue>> = { en: ENGLISH, es: SPANISH };
