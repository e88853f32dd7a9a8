import type { SOCIAL_FAILURES } from '#shared/texts/social-failures';
import type { Translated } from '../catalogue';

export const esSocialFailures: Translated<typeof SOCIAL_FAILURES> = {
  accountNotFound: 'No se encontró al usuario',
  notificationNotFound: 'No se encontró la notificación',
  requestsNotChecked: 'No se pudieron comprobar las solicitudes existentes',
  friendIsSelf: 'No puedes enviarte una solicitud de amistad a ti mismo',
  friendAlready: 'Ya sois amigos',
  friendAskedAlready: 'Ya has enviado una solicitud de amistad a este usuario',
  friendHasAsked: 'Este usuario ya te ha enviado una solicitud de amistad',
  friendRequestRefused: 'No se pudo enviar la solicitud de amistad ({{status}})',
  friendshipNotFound: 'No sois amigos',
  sharedServerNotFound: 'No se encontró el servidor',
  serverNotShared: 'El servidor aún no está sincronizado con Supabase',
  inviteNeedsOwner: 'Solo el propietario de este servidor puede enviar invitaciones',
  inviteOfAccount:
    '{{server}} pertenece a la cuenta {{owner}}. Inicia sesión con esa cuenta para invitar a jugadores.',
  inviteOfOtherAccount:
    '{{server}} pertenece a otra cuenta con la que se inició sesión en este equipo. Inicia sesión con esa cuenta para invitar a jugadores.',
  inviteToSelf: 'No puedes invitarte a ti mismo',
  invitePending: 'Este usuario ya tiene una invitación pendiente',
  inviteRefused: 'No se pudo enviar la invitación ({{status}})',
  inviteNotFound: 'La invitación ya no existe',
  invitedServerNotRead: 'No se pudieron leer los datos del servidor. Inténtalo de nuevo.',
  whitelistOfOwnServer: 'No puedes pedir acceso a tu propio servidor',
  whitelistRequestPending: 'Ya hay una solicitud de acceso pendiente',
  whitelistRequestRefused: 'No se pudo enviar la solicitud ({{status}})',
  notificationIncomplete: 'A la notificación le falta {{field}}',
  whitelistServerNotHere: 'El servidor no está en este equipo. Comprueba que esté vinculado.',
  playerIsSomebodyElse:
    'La cuenta de Minecraft de esta solicitud no pertenece a «{{player}}». Pide a quien la envió que elija la cuenta con la que juega y la envíe de nuevo.',
};
