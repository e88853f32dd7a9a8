/*
 * Connects the managed Java runtimes to the game: on import, it hands over functions that find a
 * runtime or update it and report stages to the console.
 */
import { findInstalledJava } from '#node/java/managed-folder';
import { addStage } from '../console';
import { provideJavaRuntimes } from '../game';
import { javaRoot } from './root';
import { ManagedJavaUpdater } from './updater';

export { javaAtLeast } from './java-at-least';
export { registerJavaRoutes } from './routes';

/**
 * Shared by the whole process, because parallel runs are merged per updater.
 */
export const managedJavaUpdater = new ManagedJavaUpdater(javaRoot);

provideJavaRuntimes({
  findInstalledJava: (major) => findInstalledJava(javaRoot(), major),
  ensureLatest: (javaPath) => managedJavaUpdater.ensureLatest(javaPath, addStage),
});
