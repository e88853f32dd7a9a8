/*
 * Gathers the Spanish sentences for failures and notices into one flat object, keyed by the kind
 * of failure. The sentences written here deal with servers, folders, worlds, Java, ports,
 * modpacks, backups, players and logs, while eleven imported objects bring those of narrower areas
 * and are spread in at the end. Those eleven are real run-time imports, whereas FAILURES is
 * imported only as a type and serves to check the combined result. A caller needs just the
 * failure's key and the values for its placeholders, and does not have to know which object a
 * sentence came from.
 */
import type { FAILURES } from '#shared/texts/failures';
import type { Translated } from '../catalogue';
import { esAccountFailures } from './account-failures';
import { esCloudTransferFailures } from './cloud-transfer-failures';
import { esGameAccountFailures } from './game-account-failures';
import { esGameLaunchFailures } from './game-launch-failures';
import { esHostingFailures } from './hosting-failures';
import { esNetworkFailures } from './network-failures';
import { esResourcePackFailures } from './resource-pack-failures';
import { esSharedWorldFailures } from './shared-world-failures';
import { esSocialFailures } from './social-failures';
import { esTunnelFailures } from './tunnel-failures';
import { esUpdateFailures } from './update-failures';

/**
 * Since the spreads come last, a key repeated in one of them would replace the sentence above, and
 * a later spread would replace an earlier one, so keys must be unique across all of them.
 * "unexpected" shows its detail unchanged, so that text reaches the user untranslated.
 * folderWithoutRoom and logTooLarge write "MB" themselves and need bare numbers: free 300 and
 * needed 2000 read "300 MB" and "2000 MB". In portMoved, taken is the old port and port the new
 * one. Several backup sentences, such as backupDamaged and noBackupOfServer, tell the user the
 * server is unchanged, so they fit only failures that occur before its files are altered.
 */
export const esFailures: Translated<typeof FAILURES> = {
  unexpected: '{{detail}}',
  appClosing: '{{app}} se está cerrando',
  dataFolderNotWritable:
    'La aplicación guarda sus datos en {{folder}} y no puede escribir allí. Si la unidad es de solo lectura, permite escribir en ella. Si antes la inició otro usuario, como root, hazte propietario de esa carpeta. Después, vuelve a iniciarla.',
  openAtLoginRefused:
    'No se pudo indicar al sistema que inicie {{app}} por sí solo, o que deje de hacerlo: {{detail}}. Cámbialo en los ajustes de tu sistema.',
  startCancelled: 'Inicio cancelado',
  serverNotFound: 'Este servidor ya no está en tu lista. Si todavía lo ves en ella, reinicia la aplicación.',
  serverFolderMissing: 'Falta la carpeta de {{server}}: {{folder}}',
  serverFilesAway:
    'No hay archivos de {{server}} en {{folder}}. Si esa carpeta está en una unidad externa o de red, conecta la unidad. Si eliminaste los archivos, pon cualquier archivo en esa carpeta y vuelve a intentarlo.',
  folderMissing:
    '{{folder}} no existe. Si está en una unidad externa o de red, conéctala. Si no, alguien la movió o la eliminó.',
  typedPathIncomplete: 'Escribe la ruta completa, desde la unidad o la raíz del disco.',
  typedPathMissing: 'No hay nada en {{path}}. Comprueba la ruta y que su unidad esté conectada.',
  typedPathIsFolder: '{{path}} es una carpeta. Escribe la ruta de un archivo.',
  typedPathIsFile: '{{path}} es un archivo. Escribe la ruta de una carpeta.',
  folderNotOpened:
    'Ningún programa de este equipo pudo abrir {{folder}}. Instala un administrador de archivos e inténtalo de nuevo.',
  folderNotOfServerAlone:
    '{{folder}} no es solo la carpeta de este servidor. Mueve antes todo lo demás a otro lugar.',
  folderOfOtherServer: '{{folder}} pertenece a otro servidor. Elige otro lugar.',
  serverAmongBackups:
    '{{server}} no puede estar entre sus propias copias de seguridad, en {{folder}}. Mueve el servidor a un lugar fuera de ellas.',
  folderTaken: 'Ya hay algo en {{folder}}. Elige otro lugar o quita lo que hay allí.',
  folderOfOtherUser:
    '{{folder}} pertenece a otro usuario de este ordenador y sus archivos no se pueden sustituir. No se ha cambiado nada. Hazte propietario de esa carpeta e inténtalo de nuevo.',
  fileInUse: '{{path}} está abierto en otro programa. Cierra ese programa y vuelve a intentarlo.',
  fileForbidden:
    'No tienes permiso para abrir o cambiar {{path}}. Comprueba su propietario y sus permisos y vuelve a intentarlo.',
  outerWorldAway:
    'El mundo de {{server}} está en {{folder}} y ahora no se encuentra allí. Conecta su unidad o cambia level-name en los ajustes del servidor.',
  worldOfOtherServer:
    'El mundo de {{server}} está en {{folder}}, y el servidor lo perdería. Mueve antes ese mundo a la carpeta de {{server}} y cambia su level-name.',
  folderIntoItself: 'Una carpeta no se puede mover dentro de sí misma. Elige otro lugar.',
  serverWithoutFolder:
    'No se conoce la carpeta de este servidor. Quítalo de tu lista y vuelve a crearlo o añadirlo.',
  serverKeepsRunning:
    '{{server}} sigue en marcha y no se puede detener. Termina su Java en el administrador de tareas de este equipo e inténtalo de nuevo.',
  serverHalfRemoved:
    'Los archivos de {{server}} se han eliminado, pero el disco sigue lleno y el servidor permanece en la lista. Libera espacio y vuelve a eliminarlo.',
  serverNameMissing: 'El nombre del servidor no puede estar vacío',
  serverNameTaken: 'Ya existe un servidor con este nombre.',
  serverListUnreadable:
    'La lista de servidores no se puede leer: {{detail}}. Cierra otros programas que la tengan abierta e inténtalo de nuevo.',
  listBackupNotThere: 'No se encontró la copia de la lista de servidores',
  listBackupInvalid: 'La copia de la lista de servidores contiene datos no válidos',
  listBackupEmpty: 'La copia de la lista de servidores está vacía',
  listBackupWithoutFolders: 'Ya no existe la carpeta de ninguno de los servidores de la copia',
  listBackupsMissing: 'No hay ninguna copia válida de la lista de servidores',
  listBackupNotRead: 'No se pudo abrir la copia: {{detail}}',
  listNotRecovered: 'No se pudo recuperar la lista: {{detail}}',
  serverFoldersLeft:
    'El servidor ya no está en la lista, pero estas carpetas no se pudieron eliminar: {{folders}}. Conecta su unidad o cierra lo que las usa y elimínalas tú.',
  serverFolderHeld: '{{server}} se está moviendo, copiando o eliminando',
  serverGetsContent: 'Se están instalando mods o plugins en {{server}}. Espera a que termine.',
  serverBeingRestored: '{{server}} se está restaurando desde una copia de seguridad. Espera a que termine.',
  worldPlayedElsewhere:
    'Un juego que no se puede detener desde aquí tiene abierto el mundo {{world}}. Detenlo donde se inició o finaliza su Java en el administrador de tareas de este equipo, y vuelve a intentarlo.',
  serverMustStop: '{{server}} está en marcha. Detenlo primero.',
  newServerWithoutFolder: 'El nuevo servidor necesita una carpeta. Elige un lugar para ella.',
  newServerInPlaceOfAll:
    '{{folder}} es el lugar de todos los servidores. Elige una carpeta propia para el nuevo.',
  newServerInOtherServer: '{{folder}} pertenece a otro servidor. Elige otra carpeta para el nuevo.',
  newServerFolderNotEmpty:
    '{{folder}} ya existe y no está vacía. Elige otro nombre u otro lugar para el servidor.',
  newServerFolderReplaced:
    'Ahora hay otra cosa en {{folder}}, quizá porque entretanto se conectó una unidad. Vuelve a crear el servidor, en otra carpeta.',
  newServerPlaceAway:
    'Faltan los servidores de {{folder}}. Si están en una unidad externa o de red, conéctala. Si los has eliminado, quítalos primero de la lista.',
  folderSilent:
    '{{folder}} no responde. Si está en una unidad de red o externa, conéctala o elige otro lugar.',
  folderInCloud:
    '{{folder}} se sincroniza con la nube, lo que puede dañar los archivos de un servidor. Elige una carpeta fuera de ella.',
  folderWithSpaces:
    'Una carpeta de la ruta {{folder}} tiene un espacio en su nombre, lo que impide funcionar a scripts y mods. Elige una ruta sin espacios.',
  folderNotForJava:
    'Una carpeta de la ruta {{folder}} tiene en su nombre un emoji o una letra poco común que Java no puede abrir. Elige otra ruta.',
  folderNotForPaper:
    'Paper no funciona en {{folder}}, porque esta ruta contiene "!" o "+". Elige otra carpeta.',
  folderOfOthers:
    '{{folder}} pertenece al sistema, a tus documentos o a la aplicación. Elige una carpeta fuera de ellos.',
  folderNotWritable: 'No tienes permiso para escribir en {{folder}}. Elige una carpeta tuya.',
  folderWithoutRoom:
    'En la unidad de {{folder}} solo quedan {{free}} MB, y un servidor necesita {{needed}} MB o más. Libera espacio o elige otra unidad.',
  newServerTakesNoMods:
    'Los servidores de tipo {{type}} no admiten mods. Quita los mods o elige otro tipo de servidor.',
  newServerTakesNoPlugins:
    'Los servidores de tipo {{type}} no admiten plugins. Quita los plugins o elige un servidor Paper.',
  iconNotSaved: '{{server}} no tiene icono, porque no se pudo guardar. Elige uno en su tarjeta.',
  newServerWithoutPack:
    'No se eligió ningún modpack para el nuevo servidor. Elige uno u otro tipo de servidor.',
  leftoverGame:
    '{{server}} sigue en marcha desde antes y no termina. Finaliza su Java en el administrador de tareas de este equipo y vuelve a iniciarlo.',
  javaNotFound: 'No se encontró el ejecutable de Java en {{path}}. Actualiza la ruta de Java de tu servidor.',
  agreementRefused:
    'El servidor no se inició porque no aceptaste el aviso de seguridad. Vuelve a iniciarlo para leer el aviso otra vez.',
  agreementNeeded:
    'No se puede verificar la protección del Java de {{server}}, y sin tu consentimiento no se inicia por sí solo. Inícialo o reinícialo tú.',
  scriptAgreementNeeded:
    '{{server}} se inicia con un script propio, y no se inicia por sí solo antes de que lo hayas aceptado. Inícialo o reinícialo tú una vez.',
  serverNotUpdated:
    'No se pudo averiguar si hay actualizaciones para {{server}}. Funciona con lo que tiene y volverá a mirar la próxima vez que se inicie.',
  settingsNotInLine:
    'Los ajustes cambiados de {{server}} no se pudieron escribir en su server.properties. Cierra otros programas que tengan el archivo abierto y vuelve a iniciar el servidor.',
  geyserNotSetUp:
    'Geyser no se pudo configurar en {{server}}, así que quizá los jugadores de Bedrock no puedan unirse. Cierra otros programas que tengan sus archivos abiertos y vuelve a iniciar el servidor.',
  contentNotInLine:
    'Los mods o plugins de {{server}} no se pudieron comparar con su lista. Revísalos allí antes de que se unan otros.',
  pluginsMissing:
    '{{server}} funciona sin plugins que no se pudieron descargar: {{plugins}}. Comprueba tu conexión a internet y vuelve a iniciarlo, o quítalos de sus plugins.',
  startScriptFailed:
    'El script de inicio de {{server}} terminó antes de iniciar el juego. Su consola dice por qué.',
  serverEndedEarly: '{{server}} terminó antes de estar listo. Su consola dice por qué.',
  serverCrashed: '{{server}} falló (código de salida {{exitCode}}). Su consola dice por qué.',
  serverKilled:
    'Este equipo u otro programa terminó {{server}}. A menudo la memoria está llena: dale menos al servidor o cierra otros programas.',
  controlServiceEnded:
    'El servicio que ejecuta este servidor en tu equipo terminó de forma inesperada. Inténtalo de nuevo.',
  controlServiceLost: 'Se perdió la conexión con el servicio de {{server}}. Vuelve a iniciarlo.',
  serverNotActive: 'Este servidor no está en marcha.',
  stopFailed: 'No se pudo detener: {{detail}}',
  portOfOtherProgram:
    'Otro programa de este equipo, quizá otro servidor de Minecraft, ha tomado el puerto {{port}} de {{server}}. Ciérralo o vuelve a iniciar {{server}}: entonces recibirá otro puerto.',
  portImpossible:
    'El server.properties de {{server}} indica el puerto {{port}}, y el más alto es 65535. Cámbialo ahí y vuelve a iniciar el servidor.',
  portMoved:
    'El puerto {{taken}} ya está en uso, así que {{server}} funciona ahora en el puerto {{port}}. Avisa a quienes se unen con su dirección.',
  bedrockPortMoved:
    'El puerto {{taken}} ya está en uso, así que los jugadores de Bedrock se unen ahora a {{server}} por el puerto {{port}}. Avísales.',
  voiceChatPortMoved:
    'El puerto {{taken}} ya está en uso, así que el chat de voz de {{server}} funciona ahora en el puerto {{port}}. Si abriste el puerto en tu router, abre allí el nuevo.',
  voiceChatWithoutTunnel:
    'El chat de voz de {{server}} no tiene túnel: tu cuenta ya tiene los {{allowed}} que puede tener. Los jugadores de tu red pueden hablar. Elimina un túnel para darle uno.',
  noCompatibleBuild:
    'No hay {{name}} para Minecraft {{version}} con {{loader}}. Elige otra cosa u otra versión de Minecraft.',
  contentModMissing:
    'Todavía no hay Contenido Quorl para Minecraft {{version}} ({{loader}}). El servidor lo buscará de nuevo la próxima vez que se inicie; si no lo necesitas, desactívalo en los ajustes del servidor.',
  voiceChatWithoutAddress:
    'El túnel del chat de voz aún no tiene dirección. Inténtalo de nuevo en un minuto.',
  serviceSilent: '{{service}} no responde. Comprueba tu conexión a internet o inténtalo más tarde.',
  serviceUnreachable:
    'No se puede conectar con el servicio. Comprueba tu conexión a internet o inténtalo más tarde.',
  serviceRefuses:
    '{{service}} no puede atender ahora (error {{status}}). Inténtalo de nuevo en unos minutos.',
  downloadIsOther:
    'Se pidió {{file}} a {{service}} y llegó otra cosa. Algunas redes lo hacen hasta que inicias sesión en ellas: abre cualquier página en tu navegador e inténtalo de nuevo.',
  driveFull: 'La unidad de {{folder}} está llena. Libera espacio en ella e inténtalo de nuevo.',
  diskFull: 'El disco está lleno. Libera espacio e inténtalo de nuevo.',
  driveReadOnly:
    'No se puede escribir en la unidad de {{path}}. Elige otro lugar o permite la escritura en la unidad.',
  javaNotDownloaded:
    '{{server}} necesita Java {{java}}, que no se pudo descargar. Comprueba tu conexión a internet y vuelve a iniciarlo.',
  javaDoesNotFit:
    '{{server}} no funciona con Java {{java}}: Minecraft {{version}} necesita Java {{needed}}. Elígelo en sus ajustes, en «Inicio y JVM».',
  newServerNeedsJava: 'El servidor nuevo necesita Java {{java}}. «Intentar de nuevo» lo usará.',
  javaCannotRun:
    'El Java de {{path}} no funciona en este equipo. Elige otro Java para el servidor o vuelve a instalar este.',
  rosettaMissing:
    'Java {{java}} solo funciona en este Mac con Rosetta, un complemento de Apple. Abre Terminal, escribe «softwareupdate --install-rosetta» e inténtalo de nuevo.',
  javaPickUnreadable: 'El archivo elegido no se puede abrir. Elige otro.',
  javaPickWithoutJava: 'En esta carpeta no hay ningún Java. Elige una carpeta que contenga {{name}}.',
  javaPickInvalid: 'El archivo elegido no es Java. Elige otro.',
  javaPickNotAccepted:
    'La versión {{version}} de Java no es compatible. Se necesita Java {{accepted}} o {{newest}}.',
  javaPickNotRun: 'El Java elegido no funciona en este equipo. Elige otro.',
  logProtectionMissing:
    'Los jugadores pueden atacar las versiones antiguas de Minecraft a través del chat, y no se pudo descargar la protección. Comprueba tu conexión a internet y vuelve a intentarlo.',
  gameUnprotected:
    '{{server}} se detuvo antes de que pudieran entrar jugadores: usa Minecraft {{version}}, que se puede atacar a través del chat, y la protección era para otra versión. Inícialo de nuevo. Si se detiene otra vez, elige Minecraft {{version}} para él.',
  scriptUnprotected:
    'Los jugadores pueden atacar esta versión de Minecraft a través del chat, y {{file}}, que inicia el servidor, no transmite la protección. Abre {{file}}, añade {{option}} después del "java" que inicia el juego y vuelve a intentarlo.',
  serverNotDownloaded:
    'Falta el programa del servidor {{server}} y no se pudo descargar. Comprueba tu conexión a internet e inícialo de nuevo.',
  serverProgramMissing:
    'En {{folder}} no hay ningún programa de servidor que iniciar. Restaura una copia de seguridad de todo el servidor o elige otra versión de Minecraft para él, y vuelve a intentarlo.',
  contentModNeeded:
    'El mundo de {{server}} se jugó con Contenido Quorl, que falta y no se pudo descargar. Sin él se perderían sus bloques y objetos. Comprueba tu conexión a internet, o elige la versión de Minecraft con la que jugaste por última vez, e inicia el servidor de nuevo. Si ya no los necesitas, desactiva "Contenido de VezorIvarive" en sus ajustes.',
  requiredModsMissing:
    '{{server}} necesita mods que faltan y no se pudieron descargar: {{mods}}. Sin ellos, su mundo perdería sus bloques y objetos. Comprueba tu conexión a internet e inícialo de nuevo, o vuelve a añadirlos en sus mods.',
  requiredModsUnknown:
    'No se pudo averiguar si {{server}} tiene todos sus mods. Sin ellos, su mundo perdería sus bloques y objetos. Inícialo de nuevo.',
  contentNotDownloaded:
    'Esto no se pudo descargar: {{names}}. Comprueba tu conexión a internet e inténtalo de nuevo, o elige otras versiones.',
  bedrockNotOnThisSystem:
    'El desarrollador del juego solo ofrece servidores Bedrock para Windows y Linux. Elige un servidor Paper con Geyser: los jugadores de Bedrock también pueden unirse a él.',
  geyserUnavailable:
    'Los jugadores de Bedrock necesitan {{project}} y no se pudo obtener. Comprueba tu conexión a Internet o inténtalo más tarde.',
  geyserFitsNoPaper:
    'Geyser aún no admite las versiones más recientes de Paper. Elige "Configuración personalizada" y una versión anterior.',
  geyserNotForType: 'Geyser no funciona en servidores de este tipo.',
  geyserMissing:
    '{{server}} todavía no tiene Geyser, así que no hay nada que corregir. Añade Geyser en sus mods o plugins.',
  geyserTunnelUnknown:
    'No se pudo leer el túnel por el que los jugadores de Bedrock entran en {{server}}, así que los ajustes de Geyser aún no están completos. Comprueba tu conexión a internet y tu cuenta de túneles, y vuelve a intentarlo.',
  geyserConfigUnreadable:
    'No se puede leer la configuración de Geyser en {{file}}: revisa la línea {{line}}. Corrige el archivo o bórralo para obtener uno nuevo.',
  geyserNeedsNewerGame:
    'Los jugadores de Bedrock no pueden unirse a un servidor de Minecraft {{version}}: Geyser necesita la versión {{oldest}} o una posterior. Elige una versión más reciente o prescinde de Geyser.',
  packDamaged:
    'El archivo del modpack parece estar dañado. Normalmente la descarga sigue en curso o se interrumpió.',
  packOfOtherKind: 'Tipo de archivo no compatible. Sube un archivo .zip o .mrpack.',
  packOfOtherArchive:
    'Es un archivo {{kind}} con otra extensión. Descomprímelo y comprime su contenido como archivo .zip.',
  packNotAZip: 'El archivo debe ser un archivo .zip.',
  packWithoutIndex:
    'Este archivo no es un modpack de Modrinth o está dañado. Descárgalo de nuevo o elige otro.',
  packWithoutServer:
    'En este .zip no hay ningún servidor. Elige el archivo que los autores del modpack ofrecen para servidores, a menudo llamado «server pack».',
  packWithoutMods:
    'Este modpack solo contiene un programa para otro sistema, que descargaría sus mods. Elige los archivos de servidor para este sistema u otro modpack.',
  packFilesUnknown:
    'CurseForge no ofrece {{missing}} de los {{count}} archivos de este modpack, y sin ellos no funcionaría. Elige otra versión del modpack o inténtalo más tarde.',
  packNotThere: 'El archivo del modpack ya no está: {{path}}. Vuelve a elegirlo.',
  ownJarNotThere:
    'No se puede leer el archivo {{file}}, que elegiste para el nuevo servidor. Vuelve a elegirlo o prescinde de él.',
  worldNotThere: 'El mundo ya no está: {{path}}. Conecta su unidad o vuelve a elegir el mundo.',
  notAWorld:
    'Esta carpeta no es la de un mundo ni la de un servidor. Elige la carpeta que contiene level.dat.',
  worldNotInServerFolder:
    'En la carpeta de este servidor no hay ningún mundo. Elige la carpeta del propio mundo.',
  worldIncomplete: 'Este mundo no está completo, porque falta {{missing}}. Elige otra copia del mundo.',
  bedrockWorldIncomplete:
    'La carpeta elegida no parece un mundo válido de Minecraft Bedrock. Falta: {{missing}}.',
  worldOfBedrock:
    '{{world}} es un mundo de Bedrock Edition y este servidor es para Java Edition. Elige un mundo de Java Edition o crea un servidor Bedrock para este.',
  worldOfJava:
    '{{world}} es un mundo de Java Edition y este servidor es para Bedrock Edition. Elige un mundo de Bedrock Edition o crea un servidor Java para este.',
  worldInUse: 'El juego tiene abierto {{world}}. Cierra allí el mundo y vuelve a elegirlo.',
  worldPartElsewhere:
    '{{part}} del mundo {{world}} es solo un enlace a otro lugar. Copia el mundo entero en una carpeta y elígela.',
  worldDamaged:
    'El level.dat de {{world}} está dañado. Abre el mundo en el juego, que puede repararlo, o elige una copia de seguridad.',
  worldNotReadable: 'No tienes permiso para leer {{path}}. Copia el mundo a una carpeta tuya y elígelo allí.',
  worldFolderSilent:
    '{{path}} no responde. Si está en una unidad de red o externa, conéctala o elige otro mundo.',
  propertiesBusy:
    'Otro programa cambia sin parar el server.properties de {{folder}}. Ciérralo allí e inténtalo de nuevo.',
  propertiesOutOfReach:
    'El server.properties de {{folder}} no se puede usar: {{detail}}. Cierra otros programas que lo tengan abierto y comprueba que puedes cambiarlo.',
  propertiesChanged: 'Otro programa acaba de cambiar el server.properties de {{folder}}. Inténtalo de nuevo.',
  worldSettingsNotTaken:
    'Los ajustes cambiados de {{server}}, como la dificultad, no se pudieron pasar al mundo {{world}}, que se dejó como está: {{detail}}. Si el mundo no carga, restaura una copia de seguridad.',
  archiveNotThere: 'El archivo del mundo ya no está ahí. Elígelo de nuevo.',
  archiveNotAFile: 'Esto es una carpeta. Elige un archivo .mcworld.',
  archiveWithoutWorld:
    '{{archive}} está dañado o no contiene un mundo de Bedrock Edition. Vuelve a exportar el mundo desde el juego.',
  archiveLeadsOut:
    '{{archive}} escribiría archivos fuera de su mundo, algo que ninguna exportación del juego hace. Consigue el mundo de alguien de confianza.',
  backupRunning: 'Ya se está haciendo una copia de seguridad de este servidor. Espera a que termine.',
  serverBeingBackedUp: 'Se está haciendo una copia de seguridad de {{server}}. Espera a que termine.',
  autoBackupFailed:
    'La copia de seguridad automática de {{server}} ha fallado: {{detail}}. Comprueba que ningún otro programa tenga abiertos sus archivos y que haya espacio para las copias.',
  backupFailed: 'No se pudo hacer la copia de seguridad: {{detail}}',
  worldSavedMeanwhile:
    'El juego guardó su mundo mientras se hacía la copia de seguridad, que puede mezclar dos estados de él. Haz otra con el servidor detenido, o desactiva las tareas y los plugins que guardan el mundo.',
  filesNotInBackup:
    'La copia de seguridad se hizo sin {{files}}, que un programa en marcha tiene bloqueado. Una restauración lo deja como está. Para incluirlo, detén el servidor antes de la copia.',
  worldNotInBackup:
    'La copia de seguridad se hizo sin el mundo: está fuera de la carpeta del servidor, en {{folder}}. Cópialo tú, o muévelo a la carpeta del servidor y cambia level-name.',
  worldDriveAway:
    'La copia de seguridad se hizo sin el mundo, porque no hay archivos en {{folder}}. Si esa carpeta está en una unidad externa o de red, conecta la unidad y haz otra copia.',
  linkedFolderAway:
    'No se puede restaurar nada, porque una parte del servidor está en {{folder}} y allí no hay archivos. Si esa carpeta está en una unidad externa o de red, conecta la unidad. Si eliminaste los archivos, pon cualquier archivo en esa carpeta y vuelve a intentarlo.',
  backupFolderShared:
    'Las copias automáticas antiguas de {{folder}} ya no se borran, porque {{server}} también guarda allí las suyas. Elige otro lugar para las copias de seguridad de uno de los servidores.',
  restoreCancelled: 'El servidor sigue como estaba.',
  restoreFailed: 'No se pudo restaurar la copia de seguridad: {{detail}}',
  restoreInterrupted:
    'La aplicación se cerró mientras se restauraba {{server}}. El servidor está como antes. Restaura {{file}} otra vez.',
  restoredServerIsOff:
    '{{server}} se ha restaurado desde {{file}}. La aplicación se cerró antes de poder iniciar el servidor de nuevo.',
  backupDamaged:
    '{{file}} está dañado o incompleto y no se puede restaurar. El servidor sigue como estaba. Elige otra copia de seguridad.',
  backupsLeftBehind:
    'Las copias de seguridad de {{folder}} no se pudieron mover, porque esa carpeta no está disponible ahora. Para reunirlas con las nuevas, conecta su unidad y elige de nuevo la ubicación anterior.',
  backupNotDeleted: 'No se pudo eliminar la copia de seguridad: {{detail}}',
  backupsNotListed: 'No se pudieron leer las copias de seguridad: {{detail}}',
  backupNotThere: 'No se encontró la copia de seguridad: {{path}}',
  backupsFolderNotWritable: 'No se pueden guardar copias de seguridad en {{folder}}. Elige otra carpeta.',
  backupsInsideServer:
    'Las copias de seguridad no pueden estar en la carpeta de {{server}}, porque una restauración reemplaza su contenido. Elige un lugar fuera de {{folder}}.',
  noBackupOfServer:
    '{{file}} no es una copia de seguridad de este servidor: no contiene ni un servidor ni el mundo de este ({{world}}). El servidor sigue como estaba.',
  restoredWorldIsNewer:
    'El mundo restaurado se jugó por última vez con Minecraft {{playedWith}}, y {{server}} tiene {{version}}. Un juego más antiguo puede destruirlo. Pon antes {{playedWith}} o posterior en el servidor, o restaura una copia del servidor entero.',
  backupOfOthers: '{{path}} no está entre las copias de seguridad de {{server}}. Muévela allí primero.',
  playerNameInvalid: '"{{player}}" no puede ser el nombre de un jugador. Revisa cómo está escrito.',
  playerNotFound: 'No se encontró al jugador "{{player}}". Revisa el nombre e inténtalo de nuevo.',
  playerNeverJoined:
    'El jugador "{{player}}" debe haber entrado al servidor al menos una vez antes de poder añadirlo.',
  playersOfNewCopy:
    '{{server}} nunca se ha iniciado en este equipo, así que los demás miembros no recibirían este cambio. Inícialo primero aquí, o haz el cambio en un equipo donde ya se haya iniciado.',
  playerStillPlays:
    '{{player}} sigue en el juego, que volvería a guardar los datos eliminados. Detén el servidor e inténtalo de nuevo.',
  playerFileNotDeleted:
    'No se pudo eliminar {{path}}, así que el jugador lo conserva. Comprueba que puedes modificar ese archivo y que ningún otro programa lo usa, e inténtalo de nuevo.',
  playerFilesOutside:
    'El jugador ya no está en ninguna lista, pero conserva su inventario: el mundo está en {{folder}}, fuera de la carpeta del servidor, donde otro servidor puede usarlo. Elimina allí tú mismo los archivos del jugador.',
  reasonWithLineBreak: 'Escribe el motivo en una sola línea.',
  serverMustRun: '{{server}} no está en marcha. Inícialo primero.',
  gameRefused: '{{server}} lo ha rechazado: {{answer}}',
  gameInBackground:
    'El script de inicio ejecuta este servidor en segundo plano, donde no acepta comandos. Quita "nohup" y "&" de la línea que inicia Java y reinicia el servidor.',
  taskNotFound: 'Esta tarea ya no existe.',
  curseForgeNotSetUp: 'Esta aplicación no tiene acceso a CurseForge. Elige en Modrinth.',
  curseForgeOtherFile:
    '{{file}} no es lo que CurseForge anuncia para {{name}}. Descárgalo allí otra vez, o cancela y elige otra versión.',
  curseForgeDownloadBroken:
    'La descarga de {{name}} terminó antes de que el archivo estuviera completo. Inténtalo de nuevo y deja abierta la página de CurseForge hasta que se cierre sola.',
  curseForgeNotFetched:
    'La descarga de {{name}} desde CurseForge no se completó. Inténtalo de nuevo y descarga el archivo en la página que se abre, o elige otra cosa.',
  curseForgePackFileNotFetched:
    '{{name}} no se descargó de CurseForge. Inténtalo de nuevo y descarga el archivo en la página que se abre.',
  curseForgeExtraWithoutSource: 'CurseForge no ofrece ninguna descarga de {{name}}. Elige otro archivo.',
  curseForgeModWithoutSource:
    'CurseForge no ofrece ninguna descarga de {{name}}. Elige otra versión, o descarga tú el mod y añade su archivo.',
  curseForgePluginWithoutSource:
    'CurseForge no ofrece ninguna descarga de {{name}}. Elige otra versión, o descarga tú el plugin y añade su archivo.',
  curseForgePackWithoutSource:
    'No se pudieron descargar de CurseForge los archivos de servidor de {{name}}. Inténtalo de nuevo o elige otra versión.',
  notAJar: 'Solo se admiten archivos .jar (encontrado: {{file}})',
  jarNotReadable:
    '{{file}} está dañado o no es un mod ni un plugin, diga lo que diga su nombre. Descárgalo de nuevo y añade ese archivo.',
  jarNotThere:
    '{{file}} no está en la carpeta del servidor. Lo que viene de un catálogo se descarga otra vez en el próximo inicio; lo demás, añádelo de nuevo.',
  sameContentThere:
    '{{name}} ya está ahí, como tu propio archivo {{file}}, y un servidor no lo admite dos veces. Elimina primero {{file}}.',
  fileNameTaken:
    '{{name}} viene en un archivo llamado {{file}}, igual que {{other}}, que ya está ahí, y en una carpeta solo cabe uno con ese nombre. Elimina primero {{other}}, o descarga tú mismo {{name}}, cambia el nombre del archivo y añádelo.',
  sameJarThere:
    '{{file}} contiene {{name}}, que ya está ahí como {{other}}, y un servidor no lo admite dos veces. Elimina o desactiva primero {{other}}.',
  sameJarTwice:
    '{{file}} y {{other}} contienen {{name}}, y un servidor no lo admite dos veces. Elige solo uno de los dos.',
  fabricApiNeeded: 'Fabric API no se puede desactivar en servidores Fabric',
  jarNotDeleted:
    'No se pudo eliminar {{file}}, quizá porque {{server}} lo está usando. Detén el servidor y elimínalo de nuevo.',
  jarNotSwitched:
    'Otro miembro ha activado o desactivado {{file}}, y no se puede mover dentro de {{folder}}. Cierra los programas que lo estén usando y comprueba que puedes modificar esa carpeta. Después, inténtalo de nuevo.',
  logsEmpty: 'Todos los registros están vacíos',
  logTooLarge: "El registro '{{log}}' ({{size}} MB) supera el límite de 25 MB",
  logReportRefused: 'El servicio de registros compartidos no los ha aceptado. Inténtalo más tarde.',
  logSharingLimited: 'Se alcanzó el límite. Espera unos minutos antes de volver a compartir.',
  logRefusedForSize: 'El archivo de registro supera el tamaño máximo de 25 MB.',
  logNotShared: 'La subida falló: {{detail}}',
  logServiceNotSetUp: 'Esta aplicación no tiene ningún servicio que muestre registros compartidos.',
  ...esAccountFailures,
  ...esCloudTransferFailures,
  ...esGameAccountFailures,
  ...esGameLaunchFailures,
  ...esNetworkFailures,
  ...esResourcePackFailures,
  ...esSharedWorldFailures,
  ...esHostingFailures,
  ...esSocialFailures,
  ...esTunnelFailures,
  ...esUpdateFailures,
};
