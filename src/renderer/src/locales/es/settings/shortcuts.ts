/*
 * Spanish texts for the keyboard shortcut reference: a title, a description, names for the groups
 * and a phrase for each action. Actions are nested under the same seven group keys that category
 * uses for its headings, from console to settings, so a new group needs an entry in both places.
 * The key combinations themselves do not appear here, which means rebinding a shortcut needs no
 * change to these texts. The type is taken from the English table of the same name.
 */
import type { Translated } from '../../catalogue';
import type { shortcuts as english } from '../../en/settings/shortcuts';

/**
 * The inner shortcuts key is part of the lookup path, as in shortcuts.action.console.clear, and
 * removing it would shift every path below. Keys with a hyphen, such as 'focus-input' and
 * 'server-list', need quotes because they are not valid identifiers. The switch-tab text spells
 * out eight tab positions in order, so Consola is the second; it has to be edited when tabs are
 * moved or renamed. The conditions in brackets on start and stop tell the user when each applies.
 */
export const shortcuts: Translated<typeof english> = {
  shortcuts: {
    action: {
      console: {
        clear: 'Limpiar la consola',
        'focus-input': 'Ir al campo de comandos',
        history: 'Historial de comandos',
        search: 'Mostrar u ocultar la búsqueda en el registro',
        send: 'Enviar comando',
      },
      dashboard: {
        'jump-console': 'Ir a la pestaña Consola',
        kill: 'Forzar cierre del servidor',
        'open-server-files': 'Abrir el directorio de archivos del servidor',
        restart: 'Reiniciar servidor',
        start: 'Iniciar servidor (cuando esté apagado)',
        stop: 'Detener servidor (cuando esté en línea)',
        'switch-tab':
          'Cambiar de pestaña por índice (Rendimiento → Consola → Jugadores → Copias → Programador → Razez-Eziv → Mods/Túneles → Configuración)',
      },
      global: {
        diagnostics: 'Diagnóstico del sistema',
        help: 'Ayuda y soporte',
        'new-server': 'Asistente para un nuevo servidor',
        settings: 'Abrir la configuración de la aplicación',
        'shortcuts-reference': 'Referencia de atajos de teclado',
        'upload-app-logs': 'Subir registros de la aplicación para soporte',
        'upload-server-log': 'Subir el latest.log del servidor actual',
      },
      modal: {
        reference: 'Abrir la referencia de atajos de teclado (esta ventana)',
      },
      motd: {
        bold: 'Negrita',
        italic: 'Cursiva',
        undo: 'Deshacer',
      },
      'server-list': {
        navigate: 'Moverse entre servidores',
        open: 'Abrir el servidor seleccionado',
        search: 'Mostrar u ocultar la búsqueda de servidores',
      },
      settings: {
        save: 'Guardar configuración',
      },
    },
    category: {
      console: 'Pestaña Consola',
      dashboard: 'Panel del servidor',
      global: 'General',
      modal: 'Ventana de referencia',
      motd: 'Editor de MOTD',
      'server-list': 'Lista de servidores',
      settings: 'Pestaña Configuración',
    },
    description: 'Acciones rápidas y atajos de navegación para toda la aplicación.',
    title: 'Atajos de teclado',
  },
};
