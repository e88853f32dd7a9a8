import {
  Blocks,
  Cpu,
  Feather,
  type LucideIcon,
  Map as MapIcon,
  Swords,
  Users,
  WandSparkles,
  Zap,
} from 'lucide-react';

const ICONS: Readonly<Record<string, LucideIcon>> = {
  adventure: MapIcon,
  challenging: Swords,
  combat: Swords,
  'kitchen sink': Blocks,
  lightweight: Feather,
  magic: WandSparkles,
  multiplayer: Users,
  optimization: Zap,
  quests: MapIcon,
  technology: Cpu,
};

/** The icon of a category; only some have one. Modrinth writes names like "kitchen-sink". */
export function categoryIcon(category: string): LucideIcon | undefined {
  const name = category.trim().toLowerCase().replaceAll('-', ' ');
  return Object.hasOwn(ICONS, name) ? ICONS[name] : undefined;
}
