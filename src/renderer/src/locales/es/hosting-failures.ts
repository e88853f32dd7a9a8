/*
 * Spanish sentences for failures around a world that a group shares through the cloud, where one
 * member at a time is its host. They cover who may host, transfers of the world, linking and
 * unlinking a server, restoring backups, and play that has not reached the cloud yet. Much of the
 * wording tells the user which copy survives, on this computer or in the cloud, since a wrong
 * choice could cost the whole group its progress. A translation therefore has to keep those
 * statements as exact as the shared texts whose constant gives this table its type.
 */
import type { HOSTING_FAILURES } from '#shared/texts/hosting-failures';
import type { Translated } from '../catalogue';

/**
 * In sharedPlayWaits, hostRoleWaits, restoreWaits, restoreGivenUp, lastPlayNotSent and
 * lastPlayStaysHere, a new sentence follows {{detail}} after a mere space, so the detail must be a
 * full sentence with its own full stop. For example, "Sin conexión." gives "Lo jugado aún no ha
 * llegado a la nube: Sin conexión. VezorIvarive lo sigue intentando...". In linkRefused and
 * backupEntryNotMade the detail comes last instead. restoreWaits and restoreGivenUp must not be
 * swapped: the first says attempts continue and nobody else can host, the second that the cloud
 * world is unchanged and hosting is open again. unlinkUnanswered reports an unknown outcome, so it
 * must not read as a refusal.
 */
export const esHostingFailures: Translated<typeof HOSTING_FAILURES> = {
  hostedElsewhere:
    'Ahora el anfitrión de este mundo es otro miembro, u otro equipo tuyo. Espera a que termine e inténtalo de nuevo.',
  ownerUploadsFirst:
    'El propietario aún no ha subido este servidor a la nube. Espera a que lo suba e inténtalo de nuevo.',
  notSharedWithYou:
    'Este mundo ya no se comparte contigo. La copia de este equipo se queda, y puedes iniciarla para ti.',
  copyOfOtherAccount:
    'Este servidor compartido pertenece a otra cuenta de este equipo. Inicia sesión con esa cuenta para ser su anfitrión.',
  sharedWorldOnItsWay:
    'El mundo de este servidor va de camino a la nube o viene de ella. Espera a que termine e inténtalo de nuevo.',
  sharedWorldInUse: 'Detén antes el servidor: los archivos de su mundo están a punto de sustituirse.',
  unsentPlay:
    'Se han detectado cambios locales que difieren de la versión en la nube. Elige con cuáles quieres seguir jugando.',
  cloudVersionNotKept:
    'No se pudo conservar la versión de la nube como copia de seguridad, y por eso la de este equipo no la sustituye. Juega con la de la nube o inténtalo más tarde.',
  sharedWorldLost:
    'El mundo de este servidor ya no está en {{folder}}, y uno nuevo lo sustituiría para todos. Si la carpeta está en una unidad externa o de red, conéctala. Si no, vuelve a descargar el mundo de la nube.',
  sharedCopyHere:
    'Este mundo compartido ya está en este equipo, como "{{server}}". Usa ese servidor: dos copias serían pronto dos mundos distintos.',
  linkCutShort:
    'Este mundo compartido ya está en este equipo, como "{{server}}", pero su vinculación se interrumpió. Vuelve a vincular ese servidor.',
  notLinkedYet:
    'El servidor debe sincronizarse con la nube antes de vincularlo. Espera un momento e inténtalo de nuevo.',
  linkRefused: 'No se pudo vincular el servidor: {{detail}}',
  uploadSettingsForbidden: 'No tienes acceso para cambiar los ajustes de subida de este servidor',
  backupEntryNotMade: 'El mundo se subió, pero no se pudo añadir a las copias de seguridad: {{detail}}',
  hostSettingsMissing:
    'Los ajustes del servidor aún no están en la nube. Pide al propietario que los suba o los guarde y vuelve a descargar.',
  restoreUnderWay: 'Ya se está restaurando una copia de seguridad de este servidor. Espera a que termine.',
  sharedPlayWaits:
    'Lo jugado aún no ha llegado a la nube: {{detail}} VezorIvarive lo sigue intentando, y hasta entonces nadie más puede ser anfitrión.',
  hostRoleWaits:
    'Tu grupo aún no sabe que has dejado de ser anfitrión: {{detail}} VezorIvarive lo sigue intentando, y hasta entonces nadie más puede ser anfitrión.',
  restoreWaits:
    'La copia de seguridad aún no se ha restaurado: {{detail}} VezorIvarive lo sigue intentando, y hasta entonces nadie más puede ser anfitrión.',
  restoreGivenUp:
    'La copia de seguridad no se ha restaurado: {{detail}} El mundo de la nube queda como estaba, y tu grupo puede volver a ser anfitrión. Inténtalo más tarde.',
  unlinkUnanswered:
    'La nube no ha dicho si ha eliminado el mundo, y aún puede hacerlo en unos minutos. Está completo en este equipo.',
  lastPlayNotSent:
    'Lo último que se jugó aquí aún no ha llegado a tu grupo y se perdería para todos: {{detail}} El servidor se queda hasta que eso funcione.',
  lastPlayStaysHere:
    'Lo último que se jugó aquí aún no ha llegado a tu grupo: {{detail}} Inténtalo más tarde o sal de todos modos. Entonces esa partida se queda solo en este equipo.',
  unsentPlayHere:
    'Los últimos cambios del mundo de este equipo no se han subido, y tu grupo tiene otra versión. Inicia este servidor una vez y elige con cuál quieres seguir jugando: la otra se conserva. Después, inténtalo de nuevo.',
  sharedNotHere:
    'Este servidor no está en este equipo, y desvincularlo eliminaría su mundo para todos. Añádelo antes a este equipo. Si nadie necesita ya el mundo, descarta el servidor en la lista de servidores.',
  sharedNotFetchedYet:
    'El mundo de {{server}} aún no se ha descargado a este equipo. Inicia el servidor una vez y cópialo después.',
  safetyCopyLeft:
    'Una copia de seguridad de la nube no se restauró por completo. La carpeta del servidor, tal como estaba antes, se conserva en {{folder}}',
  sharedNeverFetched:
    'Este mundo ya no se comparte contigo y nunca se descargó a este equipo. Puedes eliminar este servidor.',
};
