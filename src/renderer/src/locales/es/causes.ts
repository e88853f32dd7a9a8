import type { CAUSES } from '#shared/texts/causes';
import type { Translated } from '../catalogue';

export const esCauses: Translated<typeof CAUSES> = {
  preparation: {
    curseforge_browser_required: {
      title: 'Descarga de CurseForge sin completar',
      description:
        'Este mod o modpack debe descargarse directamente en CurseForge, porque su autor no permite otras descargas. Debería haberse abierto una ventana de CurseForge: completa allí la descarga e inténtalo de nuevo.',
    },
    curseforge_no_download_url: {
      title: 'El mod no se puede descargar',
      description:
        'CurseForge no dio una descarga válida para este archivo y la descarga en el navegador no se completó. Quizá el archivo se haya retirado o restringido: prueba con otra versión del mod o instálalo desde la página de CurseForge de la aplicación.',
    },
    mc_server_error: {
      title: 'Error del servicio del servidor',
      description:
        'El servicio que administra el servidor tuvo un error interno. Suele ser el antivirus u otro proceso que mantiene abierto un archivo: excluye la carpeta del servidor de los análisis e inténtalo de nuevo.',
    },
    installer_failed: {
      title: 'Error al instalar el cargador de mods',
      description:
        'El instalador de Forge, Fabric o NeoForge terminó con un error. Suele deberse a una descarga dañada o a una versión de Java incompatible: consulta en la consola el mensaje del propio instalador.',
    },
    tunnel_creation_failed: {
      title: 'Error al crear el túnel',
      description:
        'No se pudo crear un túnel de red para tu servidor. Suele ser pasajero: comprueba tu conexión a internet e inténtalo de nuevo. Si sigue ocurriendo, cierra la sesión y vuelve a iniciarla para renovar tu cuenta de túneles.',
    },
    process_terminated: {
      title: 'La configuración se interrumpió',
      description:
        'El proceso terminó antes de completarse. Puede ocurrir si se cerró la aplicación o se cortó una descarga. Inténtalo de nuevo.',
    },
    world_not_found: {
      title: 'No se encontró el mundo',
      description:
        'La carpeta del mundo que elegiste no se encontró o no es un mundo válido. Comprueba que la carpeta siga ahí y contenga un archivo level.dat, e inténtalo de nuevo.',
    },
    world_in_use: {
      title: 'El mundo está en uso',
      description:
        'Parece que otro proceso bloquea el mundo que importas. Cierra Minecraft y cualquier otro servidor que use ese mundo, e inténtalo de nuevo.',
    },
    disk_full: {
      title: 'El disco está lleno',
      description:
        'No hay espacio libre suficiente en el disco para crear este servidor. Libera espacio e inténtalo de nuevo.',
    },
    resource_busy: {
      title: 'El archivo está en uso',
      description:
        'Otro proceso bloquea un archivo necesario, a menudo el antivirus o un servidor que sigue en marcha. Cierra otras aplicaciones e inténtalo de nuevo.',
    },
    version_not_found: {
      title: 'Versión de Minecraft no disponible',
      description:
        'No se encontró la versión de Minecraft elegida para este tipo de servidor. Quizá aún no se haya publicado o este cargador no la admita: prueba con otra versión.',
    },
    server_already_running: {
      title: 'El servidor ya está en marcha',
      description:
        'La configuración no puede continuar mientras el servidor está en marcha. Detenlo e inténtalo de nuevo.',
    },
    permission_denied: {
      title: 'Permiso denegado',
      description:
        'Se bloqueó la creación o modificación de un archivo. Suele deberse a los permisos de la carpeta o al antivirus: elige otra carpeta para el servidor o ejecuta la aplicación como administrador.',
    },
    missing_file: {
      title: 'Falta un archivo',
      description:
        'No se encontró un archivo necesario. Es posible que una descarga quedara incompleta: inténtalo de nuevo.',
    },
    download_error: {
      title: 'Error de descarga',
      description:
        'Un archivo necesario no se pudo descargar o llegó incompleto. Comprueba tu conexión a internet e inténtalo de nuevo.',
    },
    java_not_found: {
      title: 'No se encontró Java',
      description:
        'No se encontró Java en la ruta elegida. Elige otro Java para este servidor e inténtalo de nuevo.',
    },
    java_version_mismatch: {
      title: 'Versión de Java incorrecta',
      description:
        'Es posible que el Java elegido no sea compatible con esta versión de Minecraft o con el cargador de mods. Elige otro Java e inténtalo de nuevo.',
    },
    unknown: {
      title: 'Error en la configuración',
      description:
        'No pudimos averiguar por qué falló la configuración. Consulta la salida de la consola para ver más detalles.',
    },
  },
  start: {
    port_conflict: {
      title: 'El puerto ya está en uso',
      description:
        'Parece que otra aplicación usa el puerto que necesita este servidor. Cierra esa aplicación e inténtalo de nuevo.',
    },
    wrong_server_ip: {
      title: 'La dirección no es de este equipo',
      description:
        'La dirección de "server-ip" no pertenece a ninguna red de este equipo. Viene del modpack: elige otra versión e inténtalo de nuevo.',
    },
    java_option_unknown: {
      title: 'Opción de Java desconocida',
      description:
        'El Java elegido no conoce uno de los argumentos de JVM de este servidor. Elige otro Java e inténtalo de nuevo.',
    },
    out_of_memory: {
      title: 'Memoria insuficiente',
      description:
        'Es posible que el servidor se haya quedado sin memoria, o que se le haya asignado más RAM de la que este equipo puede dar. Elige otra cantidad de RAM e inténtalo de nuevo.',
    },
    java_version_mismatch: {
      title: 'Versión de Java incorrecta',
      description:
        'Es posible que el Java elegido no sea compatible con este servidor. Elige otro Java e inténtalo de nuevo.',
    },
    world_lock: {
      title: 'El mundo está bloqueado',
      description:
        'Parece que otro proceso bloquea el mundo. Asegúrate de que ningún otro servidor ni Minecraft lo esté usando e inténtalo de nuevo.',
    },
    plugin_crash: {
      title: 'Un plugin no se pudo cargar',
      description:
        'Es posible que uno o más plugins hayan fallado al iniciar. Consulta en la consola qué plugin causó el problema y quítalo o elige otra versión.',
    },
    fabric_mod_error: {
      title: 'Error al cargar un mod (Fabric)',
      description:
        'Fabric no pudo cargar uno o más mods. Busca en la consola el mod que nombra el error y quítalo, o elige una versión compatible con tu versión de Minecraft y con los demás mods.',
    },
    forge_mod_error: {
      title: 'Error al cargar un mod (Forge)',
      description:
        'Forge no pudo cargar uno o más mods. Busca en la consola el mod que nombra el error y quítalo, o elige una versión compatible con tus versiones de Minecraft y de Forge.',
    },
    mod_missing: {
      title: 'Falta un mod',
      description:
        'Uno de los mods necesita otro mod que el servidor no tiene, o no en la versión correcta. La consola dice cuál: añádelo y vuelve a intentarlo.',
    },
    datapack_error: {
      title: 'No se puede cargar un paquete de datos',
      description:
        'Un paquete de datos del mundo, o de un mod, está dañado o es para otra versión de Minecraft. La consola dice cuál: quítalo o elige otra versión, y vuelve a intentarlo.',
    },
    mod_conflict_error: {
      title: 'Conflicto entre mods',
      description:
        'Parece que dos o más mods no son compatibles entre sí. Consulta en la consola cuáles son y quita uno de ellos.',
    },
    mod_crash_error: {
      title: 'El servidor falló al iniciar',
      description:
        'El servidor falló durante el inicio. Suele deberse a un mod dañado o incompatible: quita mods que hayas añadido e inténtalo de nuevo.',
    },
    client_mod_error: {
      title: 'Un mod de cliente en el servidor',
      description:
        'Parece que uno o más de los mods elegidos son solo para el cliente y no funcionan en un servidor. Quita el mod que nombra la consola e inténtalo de nuevo.',
    },
    minecraft_crash_report: {
      title: 'Minecraft falló',
      description: 'Minecraft falló al iniciarse. Consulta la salida de la consola para saber qué ocurrió.',
    },
    missing_file: {
      title: 'Falta un archivo',
      description:
        'Es posible que falte un archivo necesario: quizá el jar del servidor o una biblioteca no se descargó bien. Repite la configuración.',
    },
    java_not_found: {
      title: 'No se encontró Java',
      description:
        'No se encontró Java en la ruta elegida. Elige otro Java para este servidor e inténtalo de nuevo.',
    },
    permission_denied: {
      title: 'Permiso denegado',
      description:
        'Se bloqueó el acceso del servidor a un archivo o carpeta necesarios. Puede deberse al antivirus o a los permisos de la carpeta: ejecuta la aplicación como administrador o excluye la carpeta del servidor de los análisis.',
    },
    invalid_path: {
      title: 'Ruta del servidor no válida',
      description:
        'La ruta de la carpeta del servidor contiene caracteres (como ! o +) que no se admiten. Elige otra carpeta e inténtalo de nuevo.',
    },
    download_error: {
      title: 'Error de descarga',
      description:
        'Un archivo necesario no se pudo descargar. Comprueba tu conexión a internet e inténtalo de nuevo.',
    },
    unsupported_mc_version: {
      title: 'Versión de Minecraft no admitida',
      description:
        'Es posible que el cargador de mods elegido no admita esta versión de Minecraft. Prueba con otro cargador u otra versión.',
    },
    eula_not_accepted: {
      title: 'EULA sin aceptar',
      description:
        'El acuerdo de licencia de Minecraft no se ha aceptado y el servidor no puede iniciarse. Repite la configuración para crear de nuevo el archivo eula.',
    },
    timeout: {
      title: 'El inicio tardó demasiado',
      description:
        'El servidor tardó demasiado en iniciarse. Puede ocurrir en equipos lentos o con modpacks grandes: cierra otros programas e inténtalo de nuevo.',
    },
    unknown: {
      title: 'Error desconocido',
      description:
        'No pudimos averiguar por qué no se inició el servidor. Consulta la salida de la consola para ver más información.',
    },
  },
};
