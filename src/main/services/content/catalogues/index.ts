/*
 * Gives the window its channels to the Modrinth, CurseForge and plugin catalogues, and gathers the
 * catalogue functions that other modules import from one place. The three registrations run when
 * registerCatalogueHandlers is called; importing the module does not call them.
 */
import { registerCurseForgeCatalogue } from './curseforge-channels';
import { registerModrinthHandlers } from './modrinth-channels';
import { registerPluginCatalogue } from './plugins';

export { type CfContentFile, curseForgeCatalogue, fetchCfFiles, getCfModFilesMerged } from './curseforge';
export { fetchCfProjects } from './curseforge-client';
export { type CfProjectType, cfProjectTypeOf, searchCurseForge } from './curseforge-search';
export { type Catalogue, resolveDependencies } from './dependencies';
export { modrinthCatalogue } from './modrinth';
export { modrinthGet } from './modrinth-client';
export { searchModrinthMods } from './modrinth-search';

export function registerCatalogueHandlers(): void {
  registerModrinthHandlers();
  registerCurseForgeCatalogue();
  registerPluginCatalogue();
}
