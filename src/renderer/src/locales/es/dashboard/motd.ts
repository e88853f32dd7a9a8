/*
 * Supplies the Spanish text for editing a server's MOTD: the list preview, the dialog around it,
 * the formatting toolbar, the text editor, the colour names and the ready-made presets. The groups
 * share one outer key, and a caller reaches a sentence by its path, for example motd, toolbar,
 * bold. Values in double braces are filled in when the text is displayed. Two limits run through
 * several groups, 2 visible lines and about 260 px of width, and they are written into the
 * sentences as plain text, so a change to either must be made in each sentence that names it.
 */
import type { Translated } from '../../catalogue';
import type { motd as english } from '../../en/dashboard/motd';

export const motd: Translated<typeof english> = {
  motd: {
    preview: {
      title: 'Vista Previa de la Lista de Servidores',
      bedrockBadge: 'Bedrock',
      defaultMotd: 'Un Servidor de Minecraft',
      editMotd: 'Editar MOTD',
      exceedsLimitWarn: 'Supera el límite de 2 líneas',
      overflowWarn: 'El texto puede desbordarse en el juego',
      limitExplanation: 'Minecraft solo muestra hasta 2 líneas en la lista de servidores multijugador.',
      ignoredLinesNote: ' Las líneas más allá de la línea 2 no se mostrarán en el juego.',
      overflowExplanation:
        ' Las líneas de más de ~260 px de ancho pueden truncarse o cortarse según la resolución de pantalla del jugador.',
      connectionBars: 'Conexión: 5 barras',
      extraLinesIgnored_one: '+{{count}} línea adicional será ignorada por Minecraft',
      extraLinesIgnored_other: '+{{count}} líneas adicionales serán ignoradas por Minecraft',
      serverIcon: 'Icono del servidor',
    },
    modal: {
      title: 'Editar Mensaje del Servidor (MOTD)',
      description:
        'Personaliza los colores y códigos de formato y previsualiza la lista de servidores multijugador',
      cancel: 'Cancelar',
      applyChanges: 'Aplicar Cambios',
      unsavedDesc: 'Tu nuevo mensaje todavía no se ha aplicado.',
      keepWriting: 'Seguir escribiendo',
    },
    toolbar: {
      customHexTooltip: 'Color RGB Hex Personalizado',
      customHexTitle: 'Color Hex Personalizado',
      applyColor: 'Aplicar Color',
      bold: 'Negrita',
      italic: 'Cursiva',
      underline: 'Subrayado',
      strikethrough: 'Tachado',
      obfuscated: 'Ofuscado',
      obfuscatedTooltip: 'Ofuscado / Glitch',
      reset: 'Restablecer',
      resetTooltip: 'Restablecer Formato',
      presets: 'Plantillas',
      clearAll: 'Borrar Todo',
      colorAria: 'Color §{{code}} ({{name}})',
      customHexAria: 'Color Hex / RGB Personalizado',
      boldAria: 'Negrita §l',
      italicAria: 'Cursiva §o',
      underlineAria: 'Subrayado §n',
      strikethroughAria: 'Tachado §m',
      obfuscatedAria: 'Texto Mezclado Ofuscado §k',
      resetAria: 'Restablecer Formato §r',
    },
    editor: {
      title: 'Editor de Texto del MOTD',
      lineMeter: 'Línea {{line}}: {{width}}/260px',
      center: 'Centrar',
      centerTooltip: 'Centrar todas las líneas (agrega relleno de espacios de Minecraft)',
      clearEditorTooltip: 'Vaciar el editor',
      placeholder: 'ej. §a§l¡Bienvenidos a nuestro Servidor!§r\n§7Supervivencia • Comunidad Amigable',
      extraLinesWarning_one:
        'Minecraft solo muestra 2 líneas en la lista de servidores (+{{count}} línea adicional será ignorada).',
      extraLinesWarning_other:
        'Minecraft solo muestra 2 líneas en la lista de servidores (+{{count}} líneas adicionales serán ignoradas).',
      widthWarning:
        'Las líneas que superen los ~260 px de ancho pueden cortarse según la resolución de pantalla del jugador.',
    },
    colors: {
      black: 'Negro',
      darkblue: 'Azul oscuro',
      darkgreen: 'Verde oscuro',
      darkaqua: 'Aguamarina oscuro',
      darkred: 'Rojo oscuro',
      darkpurple: 'Morado oscuro',
      gold: 'Oro',
      gray: 'Gris',
      darkgray: 'Gris oscuro',
      blue: 'Azul',
      green: 'Verde',
      aqua: 'Aguamarina',
      red: 'Rojo',
      lightpurple: 'Morado claro',
      yellow: 'Amarillo',
      white: 'Blanco',
    },
    presets: {
      defaultQuorl: {
        name: 'VezorIvarive Predeterminado',
        desc: 'Encabezado de marca con el nombre de tu servidor y el enlace a {{site}}',
      },
      matrix: {
        name: 'Matrix',
        desc: 'Lluvia digital verde con código ofuscado inspirado en Matrix',
      },
      cleanWelcome: {
        name: 'Bienvenida Limpia',
        desc: 'Encabezado verde fresco con subtítulo gris',
      },
      networkStyle: {
        name: 'Estilo Red',
        desc: 'Encabezado de red en negrita dorado y amarillo',
      },
      rainbowHeader: {
        name: 'Encabezado Arcoíris',
        desc: 'Título multicolor vibrante',
      },
      magicHighlight: {
        name: 'Reino Místico',
        desc: 'Runas mágicas ofuscadas enmarcando el título',
      },
      minimalistDark: {
        name: 'Mínimo Moderno',
        desc: 'Diseño minimalista elegante en aguamarina y blanco',
      },
    },
  },
};
