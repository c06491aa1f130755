/// Marks of the site in the plan: shown with the site, and while their own tool is in hand.

import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import type { SceneSymbol } from '../../plan/scene/scene';

export function marksPicture<T extends { id: number }>(kit: () => DrawKit, tool: string, marks: () => readonly T[], shown: () => boolean, draw: (mark: T) => Omit<SceneSymbol, 'key' | 'ground'> | null): DrawExtension {
  return {
    tools: [],
    ownKeys(keys, keyBase) {
      for (const { id } of marks()) keys.add(keyBase + id);
    },
    scene(scene) {
      if (!(shown() || kit().S.tool === tool) || kit().S.kind !== 'plan') return;
      for (const mark of marks()) {
        const symbol = draw(mark);
        if (symbol) scene.symbols.push({ key: kit().kb + mark.id, ground: true, ...symbol });
      }
    },
  };
}
