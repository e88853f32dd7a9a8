/*
 * Spanish sentences for network trouble, separating name lookup, refused or slow connections, a
 * network that answers in place of the internet, and no connection at all.
 */
import type { NETWORK_FAILURES } from '#shared/texts/network-failures';
import type { Translated } from '../catalogue';

/**
 * namePointsInside and nameBlocked both suggest {{resolver}} as the DNS to switch to, but the
 * first also shows the private or local {{address}} the name led to. noNames is for lookups
 * failing in general, so it names no host and points to the Wi-Fi or Ethernet link.
 */
export const esNetworkFailures: Translated<typeof NETWORK_FAILURES> = {
  namePointsInside:
    'El dominio "{{host}}" lleva a una dirección privada o local ({{address}}). Prueba a cambiar tu DNS a {{resolver}}.',
  nameBlocked: 'Tu servidor DNS bloquea "{{host}}". Prueba a cambiar tu DNS a {{resolver}}.',
  noNames: 'No se pueden resolver nombres de dominio. Comprueba tu conexión Wi-Fi o Ethernet.',
  connectionsBlocked:
    'La conexión de red fue rechazada. Puede que un antivirus o un cortafuegos bloquee las solicitudes.',
  connectionOdd:
    'Algo en esta red responde en lugar de internet. Abre cualquier página en tu navegador: quizá tengas que iniciar sesión allí.',
  connectionSlow: 'Las solicitudes de red tardan demasiado. Hay mucha latencia o se pierden paquetes.',
  noConnection: 'No se pudo establecer una conexión a internet.',
};
