/**
 * Supplies the Spanish texts for joining a server, from the download and start of the game to the
 * reasons a join is refused. The outer joining key stays in place when the index spreads this
 * object, so lookups go through it. ownWhitelist tells the player to use the Jugadores tab and
 * rejoin, while ownWhitelistHere only states the problem. With player "Alex", addAndJoin reads
 * "Añadir a Alex y unirse".
 */
export const game = {
  joining: {
    running: 'Minecraft se está ejecutando',
    fetching: 'Descargando e iniciando Minecraft. La primera vez tarda unos minutos.',
    cancelFailed: 'No se pudo cancelar el inicio',
    log: 'Lo que dice el juego',
    crashed: 'Minecraft se ha cerrado solo',
    crashedDesc: 'Sus últimas líneas suelen decir por qué: por ejemplo, un mod que no encaja.',
    ownWhitelist:
      'Esta cuenta no está en la lista blanca de tu propio servidor. Añádela en la pestaña Jugadores y vuelve a unirte.',
    ownWhitelistHere: 'Esta cuenta no está en la lista blanca de este servidor.',
    addAndJoin: 'Añadir a {{player}} y unirse',
    forgetAccount: 'Quitar de este equipo',
    forgetOther: 'Quitar otra cuenta',
    notAvailable: 'El servidor no está disponible',
    offline: 'El servidor está desconectado',
    bedrock: 'Este servidor es para Minecraft: Bedrock Edition, que se une por su dirección',
    noAddress: 'El servidor no tiene una dirección pública para unirse',
    hostWithoutAddress:
      'Otro miembro aloja este servidor sin dirección pública. Para unirte, pídele que añada un túnel.',
    whitelistNeedsAccount: 'La lista blanca está activada: se necesita una cuenta de Minecraft',
    onlineModeNeedsAccount: 'El modo en línea está activado: se necesita una cuenta de Minecraft',
  },
};
