/*
 * Spanish sentences for failures while signing in to Microsoft, Xbox and Minecraft, and for
 * trouble with the game accounts the app keeps. Each key stands for one situation, and its
 * sentence usually pairs the cause with the next step the user can take. The imports are type-only
 * and disappear at compile time, so the table has no runtime tie to the shared texts. Its declared
 * type is derived from the shared constant, so a key added or renamed there has to be followed
 * here.
 */
import type { GAME_ACCOUNT_FAILURES } from '#shared/texts/game-account-failures';
import type { Translated } from '../catalogue';

/**
 * Near-identical situations stay apart because the remedy differs. With minecraftSignedOut the
 * account is still there and a new sign-in is enough, while minecraftAccountDropped means it was
 * removed and must be added again. minecraftSignInNotKept says the session works until the app
 * closes, whereas secretStoreClosed says a session cannot be read until the password store is
 * unlocked or the user signs in again. minecraftNotOwned covers two causes in one sentence, no
 * game or no player name yet, so it offers a remedy for each. The {{detail}} in microsoftRefuses
 * ends its sentence, so the inserted text supplies any closing punctuation.
 */
export const esGameAccountFailures: Translated<typeof GAME_ACCOUNT_FAILURES> = {
  microsoftPageOpen: 'La ventana de inicio de sesión ya está abierta. Complétala o ciérrala.',
  microsoftPageClosed:
    'La página de Microsoft se cerró antes de que iniciaras sesión. Vuelve a iniciar sesión.',
  microsoftUnreachable:
    'No se puede conectar con Microsoft. Comprueba tu conexión a internet o inténtalo más tarde.',
  microsoftRefuses: 'Microsoft no ha iniciado tu sesión: {{detail}}',
  networkInTheWay:
    'Esta red responde en lugar del servicio. Los hoteles y las escuelas suelen pedir antes un inicio de sesión: abre cualquier página web en tu navegador, inicia sesión allí e inténtalo de nuevo.',
  xboxAccountMissing:
    'Esta cuenta de Microsoft aún no tiene perfil de Xbox. Inicia sesión una vez en xbox.com para crearlo e inténtalo de nuevo.',
  xboxNotInCountry:
    'Xbox, que el juego necesita para iniciar sesión, no está disponible en el país de esta cuenta.',
  xboxAgeUnconfirmed:
    'Xbox quiere saber antes tu edad. Inicia sesión en xbox.com, confírmala e inténtalo de nuevo.',
  xboxChildAccount:
    'Esta es la cuenta de un menor. Un adulto tiene que añadirla a una familia de Microsoft para que pueda jugar.',
  minecraftRefusesApplication:
    'Los creadores del juego no permiten que esta aplicación inicie tu sesión. Actualízala o juega como invitado.',
  minecraftNotOwned:
    'Esta cuenta de Microsoft no tiene Minecraft: Java Edition o aún no tiene nombre de jugador. Abre el juego una vez desde su propio lanzador o inicia sesión con otra cuenta.',
  minecraftAccountNotFound: 'Esta cuenta de Minecraft ya no está en la aplicación. Añádela de nuevo.',
  minecraftSignedOut: 'La sesión de la cuenta está cerrada. Vuelve a iniciar sesión.',
  minecraftSignInMissing: 'La cuenta ya no tiene la sesión de Microsoft iniciada',
  minecraftAccountDropped:
    'Microsoft ha cerrado la sesión de esta cuenta, y por eso se quitó. Añádela de nuevo.',
  noActiveMinecraftAccount:
    'No hay ninguna cuenta de Minecraft elegida. Elige una o inicia sesión en Microsoft.',
  minecraftSignInNotKept:
    'Tu sesión de Minecraft solo dura hasta que se cierre la aplicación, porque el almacén de contraseñas de este equipo está bloqueado o no existe.',
  secretStoreClosed:
    'No se puede leer tu sesión de Minecraft, porque el almacén de contraseñas de este equipo está bloqueado o no existe. Desbloquéalo o vuelve a iniciar sesión en Microsoft.',
  xboxNumberMissing: 'Inicia sesión una vez en Microsoft con esta cuenta e inténtalo de nuevo.',
  minecraftIdMissing: 'Falta el uuid',
  minecraftAccountNotLinked: 'La cuenta no está vinculada a este usuario',
  noMinecraftAccount: 'No hay ninguna cuenta de Minecraft activa',
};
