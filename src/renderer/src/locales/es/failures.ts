import type { FAILURES } from '#shared/texts/failures';
import type { Translated } from '../catalogue';

export const esFailures: Translated<typeof FAILURES> = {
  unexpected: '{{detail}}',
  appClosing: '{{app}} se está cerrando',
  startCancelled: 'Inicio cancelado',
  serverNotFound: 'No se encontró el servidor {{serverId}}',
  serverFolderMissing: 'Falta la carpeta de {{server}}: {{folder}}',
  serverFolderHeld: '{{server}} se está moviendo, copiando o eliminando',
  portOfOtherServer:
    'Tu servidor {{holder}} ya usa el puerto {{port}}. Detenlo primero o cambia server-port en el archivo server.properties de {{server}}.',
  portOfOtherProgram:
    'Otro programa de este equipo, quizá otro servidor de Minecraft, ya usa el puerto {{port}}. Ciérralo o cambia server-port en el archivo server.properties de {{server}}.',
};
