/*
 * Explains in Spanish why a request, friendship, invitation or whitelist action was refused. The
 * wording separates refusals that stand until something changes, such as not being the owner, from
 * reads or sends that failed and may work later, which end by asking the user to try again.
 */
import type { SOCIAL_FAILURES } from '#shared/texts/social-failures';
import type { Translated } from '../catalogue';

/**
 * Direction matters in the friend messages: friendAskedAlready means the user sent the request,
 * friendHasAsked means the other person did. inviteOfAccount needs both server and owner, for
 * example "Survival pertenece a la cuenta Ana."; inviteOfOtherAccount serves where only the server
 * can be named. whitelistServerNotHere sends the user to another computer, because the request has
 * to be accepted where the server is. The hour in tooManyRequests is fixed text and must match the
 * limit that is applied.
 */
export const esSocialFailures: Translated<typeof SOCIAL_FAILURES> = {
  requestToSelf: 'No puedes enviarte esto a ti mismo',
  requestNeedsOwner: 'Solo el propietario de este servidor puede responder a la solicitud',
  requestPending: 'Esta solicitud ya está pendiente',
  requestsUnanswered: 'Este usuario aún no ha respondido a tus solicitudes anteriores',
  tooManyRequests: 'Has enviado demasiadas solicitudes. Inténtalo de nuevo dentro de una hora',
  tooManyServers: 'Tienes demasiados servidores. Elimina algunos primero',
  tooManyRunningServers: 'Tienes demasiados servidores en marcha. Detén uno primero',
  modListsTooLong:
    'Las listas de mods de tus servidores son demasiado largas. Elimina algunos servidores primero',
  playerListsTooLong:
    'Las listas de jugadores de tus servidores son demasiado largas. Quita antes algunos nombres',
  accountNotFound: 'No se encontró al usuario',
  notificationNotFound: 'Esta solicitud ya no existe.',
  requestsNotChecked: 'No se pudieron leer tus solicitudes anteriores. Inténtalo más tarde.',
  friendIsSelf: 'No puedes enviarte una solicitud de amistad a ti mismo',
  friendAlready: 'Ya sois amigos',
  friendAskedAlready: 'Ya has enviado una solicitud de amistad a este usuario',
  friendHasAsked: 'Este usuario ya te ha enviado una solicitud de amistad',
  friendRequestRefused: 'No se pudo enviar la solicitud de amistad. Inténtalo más tarde.',
  friendshipNotFound: 'Ya no sois amigos.',
  sharedServerNotFound: 'No se encontró el servidor',
  serverNotShared: 'La nube aún no conoce este servidor. Espera un momento e inténtalo de nuevo.',
  inviteNeedsOwner: 'Solo el propietario de este servidor puede enviar invitaciones',
  inviteOfAccount:
    '{{server}} pertenece a la cuenta {{owner}}. Inicia sesión con esa cuenta para invitar a jugadores.',
  inviteOfOtherAccount:
    '{{server}} pertenece a otra cuenta con la que se inició sesión en este equipo. Inicia sesión con esa cuenta para invitar a jugadores.',
  inviteToSelf: 'No puedes invitarte a ti mismo',
  invitePending: 'Este usuario ya tiene una invitación pendiente',
  inviteRefused: 'No se pudo enviar la invitación. Inténtalo más tarde.',
  inviteNotFound: 'Esta invitación ya no existe. Pide una nueva.',
  invitedServerNotRead: 'No se pudo leer el servidor de esta invitación. Inténtalo más tarde.',
  whitelistOfOwnServer: 'No puedes pedir acceso a tu propio servidor',
  whitelistRequestPending: 'Ya hay una solicitud de acceso pendiente',
  whitelistRequestRefused: 'No se pudo enviar la solicitud. Inténtalo más tarde.',
  notificationIncomplete: 'Esta solicitud está incompleta. Pide a quien la envió que la envíe de nuevo.',
  whitelistServerNotHere:
    'Este servidor no está en este equipo. Acepta la solicitud en el equipo donde está el servidor.',
  playerIsSomebodyElse:
    'La cuenta de Minecraft de esta solicitud no pertenece a «{{player}}». Pide a quien la envió que elija la cuenta con la que juega y la envíe de nuevo.',
};
