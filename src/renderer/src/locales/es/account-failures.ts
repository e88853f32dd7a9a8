import type { ACCOUNT_FAILURES } from '#shared/texts/account-failures';
import type { Translated } from '../catalogue';

export const esAccountFailures: Translated<typeof ACCOUNT_FAILURES> = {
  accountServiceNotSetUp: 'Esta aplicación no tiene servicio de cuentas.',
  emailMissing: 'Falta el correo electrónico',
  signInCodeIncomplete: 'Introduce el código de 6 cifras de tu correo',
  signInCodeWrong: 'Código inválido o expirado',
  signInMailJustSent: 'Te acabamos de enviar un correo. Podrás pedir otro dentro de un minuto.',
  signInWithoutSession: 'El servicio de cuentas no ha iniciado tu sesión. Inténtalo de nuevo.',
  signInLinkMissing: 'Falta el enlace',
  signInLinkEmpty: 'El enlace no sirve para iniciar sesión. Pide uno nuevo.',
  signInCancelled: 'Se ha cancelado el inicio de sesión. Nadie ha iniciado sesión.',
  signInLinkOfOthers:
    'Este enlace no pertenece a un inicio de sesión comenzado en este equipo, o ya se ha usado. Inicia sesión de nuevo.',
  signInLinkUnasked:
    'Un enlace quiere iniciar sesión en este equipo como {{email}}. Acepta solo si es tu cuenta y has abierto el enlace tú mismo.',
  accountDataLate:
    'Has iniciado sesión, pero ahora no se pueden leer tus amigos ni tus servidores. Aparecerán en cuanto responda el servicio de cuentas.',
  signOutNotStored:
    'Has cerrado la sesión, pero no se pudo eliminar la sesión guardada y el próximo inicio la usaría. Elimina {{file}} tú mismo.',
  notSignedIn: 'No has iniciado sesión',
  notAuthenticated: 'No has iniciado sesión. Iníciala e inténtalo de nuevo.',
  setupNeedsSignIn: 'No has iniciado sesión. Iníciala y vuelve a añadir el servidor.',
  userNotFound: 'No hay ningún usuario con el nombre "{{username}}"',
  userIsMember: '"{{username}}" ya es miembro de este servidor.',
  usersMissing: 'No has elegido a nadie',
  memberHasNotAnswered:
    '{{username}} aún no ha aceptado tu solicitud de amistad. Podrás añadirlo en cuanto lo haga.',
  memberNotAsked:
    'Solo pueden ser miembros tus amigos y quienes han aceptado una invitación a este servidor. Envía primero una solicitud de amistad.',
  memberNotRemoved:
    'No se ha quitado al miembro. Solo el propietario de un servidor puede quitar a otros, y nadie puede quitar al propietario.',
  pictureNotAnImage: 'Esta imagen no se puede usar. Elige otra.',
  pictureTooLarge: 'La imagen es demasiado grande',
  usernameTaken: 'El nombre {{username}} ya está ocupado. Elige otro.',
  usernameUnfit:
    'Un nombre tiene de 3 a 25 caracteres: letras, números, guiones bajos (_), puntos (.) y asteriscos (*).',
  websiteLinkMissing: 'El sitio web no ha aceptado tu sesión. Inténtalo más tarde.',
};
