/// The tool in hand: one at a time, which has the pointer, the keys and the options bar until it ends.

import type { Tool } from '../../core/state';
import type { DrawKit, ToolFace } from './kit';
import type { Surface } from './surface';

export interface ToolInHand {
  members: Pick<DrawKit, 'setTool' | 'whyTool' | 'faceChanged'>;
  drop(): void;
}

/// `ready` brings the plan to the stage, `changed` hears of the new tool before the tools do.
export function toolInHand({ app, view, S, kit, extensions }: Surface, ready: () => void, changed: () => void): ToolInHand {
  let tool: Tool | null = null;

  const setTool = (name: string) => {
    if (name === S.tool) return;
    if (name === 'select') return app.take(null);
    const own = extensions.owner(name);
    if (!own) return;
    const why = kit.whyTool(name);
    if (why) return kit.status(why, true);
    ready();
    const face = (): ToolFace => own.face?.(name) ?? { label: name };
    const next: Tool = {
      id: name,
      get label() {
        return face().label;
      },
      get icon() {
        return face().icon;
      },
      get hint() {
        return face().hint;
      },
      get options() {
        return face().options;
      },
      end: () => change('select'),
      typed: (character) => own.typed?.(character),
    };
    app.take(next); // ends the tool before
    tool = next;
    change(name);
  };

  const change = (name: string) => {
    changed();
    S.tool = name;
    S.chain = [];
    if (name === 'select') tool = null;
    view.drawing = name !== 'select';
    view.hovered = null;
    view.element.classList.toggle('draws', name !== 'select');
    for (const each of extensions.with('toolChanged')) each.toolChanged(name);
    kit.redrawOverlay();
  };

  return {
    members: {
      setTool,
      whyTool(name) {
        const drawsHere = extensions.with('draftingViews').some(({ tools, draftingViews }) => draftingViews && tools.includes(name));
        return app.cur() && kit.viewRange.drafting && !drawsHere ? app.t('plan.why.drafting') : '';
      },
      faceChanged: () => app.ST.workspace?.refresh(),
    },
    drop() {
      if (tool) app.take(null);
    },
  };
}
