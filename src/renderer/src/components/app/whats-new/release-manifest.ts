/*
 * Holds the release notes as data, along with the types that describe them. The version is that of
 * the running application, and the check at startup compares it with the version stored for the
 * user to decide whether the notes open. WhatsNewModal then shows the metadata and the content for
 * the active language. The texts are not tied to a version number, so they appear under whatever
 * version is running.
 */
import type { Language } from '#shared/texts/languages';
import { appVersion } from '../../../lib/branding';

export interface ReleaseManifest {
  readonly metadata: {
    readonly version: string;
    /** ISO 8601, in UTC. */
    readonly releaseDate?: string;
    /**
     * Joined with commas in the header; an empty list leaves out the contributors.
     */
    readonly developers: readonly string[];
    /** Whether the notes open automatically after an update. */
    readonly showOnFirstLaunch: boolean;
    /** The animated parts of the dialog. */
    readonly animations: {
      /**
       * Adds the canvas for the burst; a user's wish for reduced motion still prevents it.
       */
      readonly confetti: boolean;
      readonly badgePop: boolean;
      /**
       * Lets the sections of the dialog rise into place, the last one with a delay of 400 ms.
       */
      readonly staggerCascade: boolean;
    };
  };
  /**
   * A Record over Language, so a language without notes is a type error here and not a gap in the
   * dialog.
   */
  readonly content: Readonly<Record<Language, ReleaseNotes>>;
}

interface ReleaseNotes {
  /**
   * May be empty; the dialog then uses its general title.
   */
  readonly title: string;
  /**
   * Each text is also the React key of its list item, so no two in one language may be equal. An
   * empty list hides the section.
   */
  readonly highlights: readonly string[];
  /**
   * Passed to ProjectText as one string; an empty one hides the changelog and its heading.
   */
  readonly markdownChangelog: string;
}

/** The notes of this release. Replace them with each release. */
export const releaseManifest: ReleaseManifest = {
  metadata: {
    version: appVersion,
    releaseDate: '2026-11-19T00:00:00Z',
    developers: [],
    showOnFirstLaunch: true,
    animations: { confetti: true, badgePop: true, staggerCascade: true },
  },
  content: {
    en: {
      title: 'Play together, from anywhere',
      highlights: [
        'Friends whom you invite to a server see when it runs, and join with one click.',
        'Razez-Eziv keeps a shared world in the cloud, so that anyone of you can host it.',
        'Mods, plugins and modpacks of two catalogues install with everything they need.',
        'Help for the screen you are on is one key away: press F1.',
      ],
      markdownChangelog: `### New

- **Shared worlds:** Link a server to Razez-Eziv, add its members, and take turns as its host.
- **Tunnel regions:** Compare how far away each region is before you choose one.
- **Diagnostics:** Everything that support asks for stands on one page, ready to copy.

### Better

- **Settings:** Changes are saved together, and an amber dot shows what is not saved yet.
- **Connection trouble:** The window says what keeps you from the internet, and what helps.
`,
    },
    es: {
      title: 'Jugad juntos, desde cualquier lugar',
      highlights: [
        'Los amigos que invitas a un servidor ven cuándo está en marcha y entran con un clic.',
        'Razez-Eziv guarda un mundo compartido en la nube, para que cualquiera de vosotros pueda alojarlo.',
        'Los mods, plugins y modpacks de dos catálogos se instalan con todo lo que necesitan.',
        'La ayuda de cada pantalla está a una tecla: pulsa F1.',
      ],
      markdownChangelog: `### Novedades

- **Mundos compartidos:** Vincula un servidor a Razez-Eziv, añade a sus miembros y turnaos para alojarlo.
- **Regiones de los túneles:** Compara a qué distancia está cada región antes de elegir una.
- **Diagnóstico:** Todo lo que pide el soporte está en una página, listo para copiar.

### Mejoras

- **Ajustes:** Los cambios se guardan juntos, y un punto ámbar muestra lo que aún no está guardado.
- **Problemas de conexión:** La ventana dice qué te impide llegar a internet y qué ayuda.
`,
    },
  },
};
