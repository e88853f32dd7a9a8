/*
 * Provides the Spanish wording for checking and repairing Geyser's config.yml, which lets Bedrock
 * players reach the server through Playit and NetherNet. The issues group names single problems,
 * and the banner, log warning and modal each have an {{issues}} slot for such a description. The
 * remaining groups cover the repair buttons, their results and the automatic management switch.
 */
import type { Translated } from '../../catalogue';
import type { geyser as english } from '../../en/dashboard/geyser';

/**
 * Issue texts are lower-case fragments without a full stop because they belong mid-sentence:
 * wrongMode in logsWarning.detected starts "Se detectó modo de señalización/transporte
 * incorrecto". File and setting names such as config.yml, advertise-addresses and provider-state
 * stay untranslated so that users can find them on disk. Of the two success descriptions, one asks
 * for a restart and the other says nothing needed updating. Turning automatic management off means
 * the user's own edits are not overwritten at server start, and the toast and switch texts must
 * agree on that.
 */
export const geyser: Translated<typeof english> = {
  geyserConfig: {
    issues: {
      configMissing: 'falta el archivo config.yml de Geyser',
      wrongMode: 'modo de señalización/transporte incorrecto (se esperaba NetherNet + NXS)',
      missingToken: 'falta el token de Playit NetherNet o no coincide',
      wrongAdvertiseAddress: 'advertise-addresses que eluden el túnel',
      wrongProviderState: 'directorio provider-state de NetherNet en conflicto',
    },
    toasts: {
      patchFailedTitle: 'No se pudo parchear la configuración de Geyser',
      unknownError: 'Error desconocido',
      patchSuccessTitle: 'Configuración de Geyser parcheada',
      patchSuccessRestartDesc:
        'Reinicia tu servidor para que los ajustes actualizados de señalización NetherNet surtan efecto.',
      patchSuccessUpToDateDesc: 'La señalización NetherNet y el token ya están actualizados.',
      autoManageEnabledTitle: 'Gestión automática de la configuración de Geyser activada',
      autoManageDisabledTitle: 'Gestión automática de la configuración de Geyser desactivada',
      autoManageEnabledDesc:
        'VezorIvarive mantendrá sincronizados automáticamente los ajustes de Geyser Playit/NetherNet.',
      autoManageDisabledDesc:
        'Tus ediciones personalizadas en config.yml de Geyser no se sobrescribirán al iniciar el servidor.',
    },
    banner: {
      title: 'La configuración de señalización NetherNet de Geyser necesita atención',
      description:
        'Se detectó {{issues}} en config.yml de Geyser. Es posible que los jugadores de Bedrock no puedan conectarse hasta que se resuelva.',
    },
    autoManage: {
      label: 'Gestionar automáticamente la configuración de Geyser',
      description:
        'Mantiene sincronizados automáticamente al iniciar el token de Playit NetherNet, el modo de señalización y los puertos de Geyser. Desactívalo si usas un config.yml personalizado.',
    },
    actions: {
      patching: 'Parcheando...',
      resolveAndRepatch: 'Resolver y volver a parchear',
      repatching: 'Volviendo a parchear...',
      repatchConfig: 'Volver a parchear la configuración de Geyser',
    },
    logsWarning: {
      badge: '[Advertencia de señalización de Geyser]',
      detected: 'Se detectó {{issues}} en config.yml de Geyser.',
    },
    modal: {
      title: 'Actualizar la configuración de Geyser y NetherNet',
      outdatedFallback: 'ajustes desactualizados de señalización Playit NetherNet',
      detectedDesc: 'Detectamos que la configuración de Geyser de este servidor crossplay tiene {{issues}}.',
      confirmDesc:
        '¿Quieres parchear automáticamente config.yml con tu token de Playit NetherNet y el modo de señalización (nxs) ahora?',
      skip: 'Omitir (conservar la configuración actual)',
      patchNow: 'Parchear la configuración de Geyser ahora',
    },
  },
};
