/*
 * Holds the Spanish messages about Playit tunnels and about reaching a server from outside the
 * local network. They range from account limits, linking and regions to router, firewall and
 * restart notices, so not every entry is an error: tunnelServiceUnsteady reports a reconnection
 * under way and asks nothing of the user. Most of the others name the next step, whether on the
 * Playit site, in the tunnel settings, on the router or on this computer. Keys are typed from the
 * shared texts, and placeholders bring in details known only at run time.
 */
import type { TUNNEL_FAILURES } from '#shared/texts/tunnel-failures';
import type { Translated } from '../catalogue';

/**
 * bedrockNeedsForwarding and bedrockNeedsFirewall use port twice, for joining and for TCP, while
 * ports lists the UDP ones: port 19132 and ports "19132, 19133" give "TCP 19132 y UDP 19132,
 * 19133". The restart notices differ in who is affected: bedrockNeedsRestart and
 * voiceChatNeedsRestart concern players outside the network, whereas bedrockTunnelGone and
 * voiceChatTunnelGone make no such exception, because the old tunnel is still in use by Geyser or
 * the voice chat. tunnelPortInvalid states its range as text, 1 to 65535, so 0 and 65536 are both
 * outside it.
 */
export const esTunnelFailures: Translated<typeof TUNNEL_FAILURES> = {
  tunnelsNeedVerifiedEmail:
    'Playit exige un correo verificado para crear más túneles. Verifica tu correo en Playit.gg.',
  tunnelsNeedPremium: 'Esta función requiere Playit Premium.',
  tunnelLimitReached:
    'Has alcanzado el límite de túneles o puertos de Playit. Pásate a Playit Premium o elimina los túneles que no uses.',
  tunnelsAllUsed:
    'Todos los túneles de tu cuenta de Playit.gg están en uso. Elimina uno que ya no necesites o vincula otra cuenta.',
  tunnelAgentLimitReached:
    'Tu cuenta de Playit ha alcanzado su límite de agentes. Elimina uno de ellos en Playit.gg.',
  tunnelAgentDisabled:
    'Este equipo está desactivado en tu cuenta de Playit. Activa su agente en Playit.gg o vincúlalo de nuevo.',
  tunnelAccountBanned:
    'Tu cuenta de Playit está suspendida o bloqueada. Escribe al soporte de Playit.gg o vincula otra cuenta.',
  tunnelConnectionBlocked:
    'Esta red o un cortafuegos impide que los túneles se conecten. Permite las conexiones UDP salientes, desactiva la VPN o usa otra red.',
  tunnelFlagged:
    'Playit.gg tiene objeciones a uno de tus túneles y no te da más. Revisa tus túneles en Playit.gg.',
  tunnelStillMoving:
    'Este túnel todavía se está moviendo a otra región. Espera a que termine e inténtalo de nuevo.',
  tunnelKeyRejected:
    'La clave de tu agente de Playit ya no es válida. Puede que el agente se haya eliminado en Playit.gg.',
  tunnelNotFound: 'Ese túnel no se encontró en Playit.',
  tunnelNameTooLong: 'El nombre del túnel es demasiado largo.',
  tunnelNameUnsupported: 'El nombre del túnel contiene caracteres no admitidos.',
  tunnelPortCountInvalid: 'La cantidad de puertos solicitada no es válida.',
  tunnelPublicPortTaken:
    'El puerto público no está disponible ahora en Playit. Inténtalo de nuevo en un momento.',
  tunnelServiceUnsteady: 'Problema temporal de conexión con Playit. Reconectando...',
  tunnelServiceSilent:
    'No se puede acceder a Playit.gg. Comprueba tu conexión a internet o inténtalo de nuevo en unos minutos.',
  tunnelServiceFailed: 'Error de Playit: {{detail}}',
  tunnelServiceUnclear: 'Playit.gg dio una respuesta inesperada. Inténtalo de nuevo en unos minutos.',
  tunnelAccountMissing:
    'Este equipo no está vinculado a Playit.gg. Vincula una cuenta en los ajustes de túneles e inténtalo de nuevo.',
  tunnelProgramMissing:
    'Falta el programa que conecta este equipo con Playit.gg. Vuelve a instalar VezorIvarive. Se buscó en: {{tried}}',
  tunnelLinkCodesUnavailable:
    'Aquí no se pueden usar códigos de vinculación. Vincula tu cuenta en el navegador.',
  tunnelLinkCodeRefused:
    'Playit.gg no aceptó el código de vinculación ({{status}}). Crea allí un código nuevo e inténtalo de nuevo.',
  tunnelClaimRejected:
    'Rechazaste la vinculación en Playit.gg. Vuelve a iniciarla para vincular este equipo.',
  tunnelClaimForgotten:
    'La vinculación no se aceptó a tiempo en Playit.gg. Vuelve a iniciarla y acéptala en el navegador.',
  tunnelAgentMissing: 'Este equipo no está vinculado a Playit.gg. Vincúlalo primero.',
  tunnelAccountUnread: 'No se pudo leer tu cuenta de Playit.gg. Inténtalo de nuevo en unos minutos.',
  tunnelRoutingRefused: 'Playit.gg no ha aceptado estos ajustes. Inténtalo de nuevo en unos minutos.',
  tunnelMoveNeedsPremium: 'Cambiar la región de los túneles requiere Playit Premium',
  tunnelNotForRegion: 'Este túnel ya no existe o no se ofrece en esta región. Elige otra región.',
  tunnelAgentNotReady: 'La conexión con Playit.gg aún no está lista. Inténtalo de nuevo en un momento.',
  tunnelRegionUnknown: 'La región del túnel de Playit no es válida',
  tunnelRegionsNeedPremium: 'Los túneles regionales requieren Playit Premium',
  tunnelRegionNotForKind: 'Este tipo de túnel no está disponible en la región elegida',
  tunnelRegionsUnverified:
    'Aún no se sabe si tu cuenta de Playit.gg incluye regiones. Inténtalo de nuevo en unos minutos.',
  tunnelPortInvalid: 'El puerto no es válido. Debe estar entre 1 y 65535.',
  tunnelNameMissing: 'Falta el nombre del túnel o el propio túnel',
  tunnelRefusedForLimit:
    'Tu cuenta de Playit.gg no permite otro túnel de este tipo. Elimina uno que ya no necesites.',
  tunnelWithoutAddress:
    'Playit.gg aún no ha dado una dirección al túnel. Inténtalo de nuevo en unos minutos.',
  tunnelChoiceGone: 'Este túnel ya no existe. Elige otro.',
  tunnelBelongsToRunning: '{{server}} está en marcha con este túnel. Detenlo antes o elige otro túnel.',
  hostWithoutTunnel:
    'Solo pueden entrar jugadores de tu red: este servidor no tiene túnel. Añade uno en la pestaña Túneles.',
  serverTunnelGone:
    'Un túnel de este servidor ya no existe en Playit.gg, así que puede que no se pueda entrar desde fuera de tu red. Añade uno nuevo en la pestaña Túneles.',
  bedrockNeedsForwarding:
    'Los jugadores de fuera de tu red entran con la dirección {{address}} y el puerto {{port}} en cuanto tu router redirija TCP {{port}} y UDP {{ports}} a este equipo ({{computer}}).',
  bedrockNeedsFirewall:
    'Los jugadores de fuera de tu red entran con la dirección {{address}} y el puerto {{port}}. Si no pueden, abre TCP {{port}} y UDP {{ports}} en el cortafuegos de este equipo.',
  bedrockAddressShared:
    'Los jugadores de fuera de tu red no pueden entrar: tu router no tiene una dirección pública propia. Pídele una a tu proveedor de internet o crea un servidor Java con Geyser.',
  bedrockAddressChanged:
    'Tu dirección pública ha cambiado a {{address}}. Reinicia el servidor para que los jugadores de fuera de tu red puedan entrar con la nueva dirección.',
  bedrockAddressUnknown:
    'Los jugadores de fuera de tu red no pueden entrar: no se conoce la dirección pública de este equipo. Comprueba tu conexión a internet y reinicia el servidor.',
  tunnelPortIsAutomatic:
    'Este túnel siempre lleva al puerto en el que escucha Geyser o el chat de voz de su servidor.',
  tunnelAccountChanged:
    'Tu cuenta de Playit.gg ha cambiado desde entonces. Inténtalo de nuevo para crear el túnel.',
  tunnelsUnfinished:
    'VezorIvarive se cerró antes de que este servidor tuviera sus túneles. Intenta crearlos de nuevo.',
  bedrockNeedsRestart:
    'Los jugadores de Bedrock de fuera de tu red no podrán entrar hasta que el servidor se reinicie, porque su túnel es nuevo.',
  bedrockTunnelGone:
    'Los jugadores de Bedrock no podrán entrar hasta que se reinicie el servidor, porque Geyser todavía los espera en su túnel anterior.',
  voiceChatTunnelGone:
    'Los jugadores no podrán hablar entre sí hasta que se reinicie el servidor, porque el chat de voz todavía usa su túnel anterior.',
  voiceChatNeedsRestart:
    'Los jugadores de fuera de tu red no podrán hablar entre sí hasta que el servidor se reinicie, porque la dirección del chat de voz es nueva.',
  tunnelNotForBedrockServer:
    'Los juegos Bedrock actuales no pueden llegar a un servidor Bedrock por un túnel. Abre sus puertos en tu router o crea un servidor Java con Geyser.',
};
