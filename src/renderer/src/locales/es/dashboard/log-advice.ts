/*
 * Holds the Spanish wording for advice about problems found with a Minecraft server, plus the
 * labels of the buttons that go with it. Each problem id leads to a title, a description and a
 * solution, and some ids add a second way out under "otherwise". The English object is imported as
 * a type only, so it shapes this one during type checking and adds nothing at run time. The result
 * is one constant without logic or state, so a problem id picks its group and a field name picks
 * the sentence.
 */
import type { Translated } from '../../catalogue';
import type { logAdvice as english } from '../../en/dashboard/log-advice';

/**
 * The quoted ids are lookup keys, so translate the values and leave the keys as they are.
 * "otherwise" describes the manual route through the server's own files, such as writing eula=true
 * in eula.txt. It is absent for port-already-in-use, mixin-error, mojang-auth-offline and
 * fatal-crash-report, so code reading it must cope with undefined. "actions" sits beside the
 * problem ids but holds plain button labels, so a loop over the keys has to skip it. The Paper
 * solution speaks of the button above, which makes sense only when a button is displayed over the
 * text. File names and settings such as server.jar, server-ip and view-distance stay untranslated
 * because users must find them literally.
 */
export const logAdvice: Translated<typeof english> = {
  logAdvice: {
    'paper-outdated-build': {
      title: 'Hay una actualización de Paper',
      description:
        'Tu servidor Paper usa una compilación o una versión de Minecraft antigua. Al actualizarlo obtienes correcciones, parches de seguridad y mejor rendimiento.',
      solution:
        'Pulsa el botón de arriba para actualizar Paper a la última compilación, o cambia la versión de Minecraft en Configuración del servidor > Versión del servidor.',
      otherwise:
        'Detén el servidor, descarga de papermc.io la última compilación para tu versión de Minecraft y ponla entre los archivos del servidor con el nombre server.jar.',
    },
    'port-already-in-use': {
      title: 'El puerto del servidor ya está en uso',
      description: 'Otra aplicación u otro servidor de Minecraft está usando el puerto de este servidor.',
      solution:
        'Inicia el servidor de nuevo: tomará un puerto libre. Para conservar el suyo, cierra antes el otro programa.',
    },
    'wrong-server-ip': {
      title: 'La dirección del servidor no es de este equipo',
      description:
        'La dirección de "server-ip" no pertenece a ninguna red de este equipo, y el servidor no puede abrir su puerto.',
      solution:
        'Vacía "server-ip" entre las propiedades de la pestaña Ajustes e inicia el servidor de nuevo.',
      otherwise:
        'Vacía "server-ip=" en el archivo server.properties, entre los archivos del servidor, e inícialo de nuevo.',
    },
    'java-version-mismatch': {
      title: 'Versión de Java incompatible',
      description: 'El servidor, o uno de sus mods o plugins, no funciona con la versión de Java elegida.',
      solution: 'Elige la versión de Java necesaria en Configuración del servidor > Inicio y JVM.',
      otherwise:
        'Mira qué mod o plugin nombra el registro y cámbialo, entre los archivos del servidor, por una versión para tu Minecraft.',
    },
    'out-of-memory': {
      title: 'Memoria agotada (OOM)',
      description: 'El servidor de Minecraft agotó la memoria asignada y se cerró o dejó de responder.',
      solution: 'Asigna más RAM al servidor en Configuración del servidor > Asignación de RAM.',
      otherwise:
        'Reduce view-distance en server.properties, entre los archivos del servidor, o usa menos mods y plugins.',
    },
    'eula-not-accepted': {
      title: 'EULA de Minecraft sin aceptar',
      description:
        'El servidor se detuvo porque no se ha aceptado el acuerdo de licencia de usuario final (EULA) de Mojang.',
      solution: 'Acepta el EULA en Configuración del servidor o escribe eula=true en eula.txt.',
      otherwise:
        'Lee el acuerdo que indica eula.txt, entre los archivos del servidor. Si estás de acuerdo, escribe allí eula=true.',
    },
    'duplicate-mods': {
      title: 'Mods duplicados',
      description:
        'Hay varias versiones del mismo mod en la carpeta de mods, y eso causa un conflicto al iniciar.',
      solution: 'Abre la pestaña Mods y quita las versiones duplicadas o antiguas.',
      otherwise:
        'Elimina las versiones duplicadas o antiguas de la carpeta mods, entre los archivos del servidor.',
    },
    'missing-dependency': {
      title: 'Falta una dependencia de un mod o plugin',
      description: 'Uno o más mods o plugins no se pueden cargar porque les falta una biblioteca necesaria.',
      solution: 'Instala desde el catálogo de mods o plugins lo que el error indica que falta.',
      otherwise:
        'Descarga lo que nombra el error y ponlo en la carpeta mods o plugins, entre los archivos del servidor.',
    },
    'mixin-error': {
      title: 'Un mod no pudo modificar el juego',
      description:
        'Un mod no consiguió aplicar sus mixins a las clases de Minecraft. Suele ser un mod hecho para otra versión de Minecraft.',
      solution:
        'Comprueba que todos los mods instalados sean para la versión exacta de Minecraft y el cargador del servidor.',
    },
    'chunk-or-entity-error': {
      title: 'Problema con un chunk o una entidad de bloque',
      description:
        'Minecraft tuvo un problema al cargar o procesar una entidad de bloque o un chunk del mundo.',
      solution:
        'Si el servidor se cierra una y otra vez en la misma zona, restaura una copia reciente desde la pestaña Copias.',
      otherwise:
        'Si el servidor se cierra una y otra vez en la misma zona, cambia el mundo, entre los archivos del servidor, por una copia anterior.',
    },
    'mojang-auth-offline': {
      title: 'No se puede acceder a los servidores de autenticación de Mojang',
      description:
        'El servidor no pudo consultar a Mojang para comprobar las cuentas. Quizá los jugadores no puedan entrar.',
      solution: 'Comprueba la conexión a internet o espera a que los servicios de Mojang se recuperen.',
    },
    'fatal-crash-report': {
      title: 'Informe de fallo del servidor',
      description:
        'El servidor de Minecraft se detuvo de golpe por un error grave en el bucle del servidor o en la JVM.',
      solution:
        'Busca en el informe de fallo el mod o la clase sospechosa. Si es un mod, desactívalo o actualízalo.',
    },
    actions: {
      updatePaper: 'Actualizar Paper',
      jvmSettings: 'Abrir los ajustes de JVM',
      memory: 'Ajustar la RAM',
      openSettings: 'Abrir los ajustes',
      manageMods: 'Administrar mods',
      viewMods: 'Ver mods',
      openFiles: 'Abrir los archivos',
      openCrashReport: 'Abrir el informe de fallo',
    },
  },
};
