/// The other open models in elevations and sections: linked ones in the look that they have in the view.

import type { HalvynContext, ModelEntry } from '../core/state';
import type { Matrix } from '../ifc/geometry/math';
import type { ScenePen } from '../plan/scene/scene';
import type { Beside } from '../views/drawings/draw-view';
import type { DrawnView } from '../views/looks/drawn';
import { lookFor, PX, widthOf } from './link-looks';
import type { LinkedModels } from './linked-models';

/**
 * Both members take the view's key and look the looks up again at each call; nothing is kept here
 * between drawings.
 */
export interface LinksInView {
  /// Those that a view shows.
  beside(key: string): Beside[];
  /// A view with their pens, and pale what is to be pale.
  drawn(view: DrawnView, key: string): DrawnView;
}

declare module '../core/state' {
  interface State {
    linksInView?: LinksInView;
  }
}

export function linksInView(app: HalvynContext, links: LinkedModels): LinksInView {
  /// The look of each other model; nothing for one that is only open, too.
  const looksIn = (key: string) => {
    const known = links.looks();
    return new Map(links.list().flatMap((link) => {
      const entry = links.loaded(link.id);
      // A link whose file is not loaded drops out. The map is keyed by the entry object itself, so
      // lookups depend on `app.models` and `app.entryOf` giving that same object.
      return entry ? [[entry, lookFor(link, key, known)] as const] : [];
    }));
  };
  return {
    beside(key) {
      const looks = looksIn(key);
      // A link's look decides where there is one. Without it, a model opened on its own is shown,
      // while one with `entry.link` set that the list does not name stays out.
      const isShown = (entry: ModelEntry) => entry !== app.cur() && entry.visible !== false && (looks.get(entry)?.show ?? !entry.link);
      return app.models.filter(isShown).map(({ mi, model }) => ({ loaded: model, placed: app.ST.viewer.modelMatrix(mi) as Matrix | undefined }));
    },
    drawn(view, key) {
      const looks = looksIn(key);
      if (!looks.size) return view;
      const of = (element: number) => {
        const entry = app.entryOf(element);
        return entry ? { entry, look: looks.get(entry) } : null;
      };
      const isPale = (element: number) => of(element)?.look?.style === 'pale';
      const penOf = (element: number, cut = false): ScenePen | null => {
        const { entry, look } = of(element) ?? {};
        // Elements of the current model, and of models without a look, keep the pen that the view
        // had already.
        if (!entry || !look) return view.look?.penOf?.(element, cut) ?? null;
        // `classOf` goes by the number within the model, hence the subtraction of `keyBase`. A
        // missing width counts as 0.
        const mm = widthOf(look, entry.model.classOf.get(element - entry.model.keyBase) ?? '', cut) ?? 0;
        const color = look.style === 'color' || look.style === 'pen' ? look.color : '';
        // Null when the look gives neither width nor colour; the view's former pen is not asked
        // then. A colour alone gives width 0.
        return mm || color ? { w: mm * PX, dash: 'solid', color } : null;
      };
      // Pale lines and cuts move to the faded lists, behind those already there, so nothing is
      // drawn twice. The given view is left unchanged.
      return {
        ...view,
        lines: view.lines.filter((line) => !isPale(line[4])),
        cuts: view.cuts.filter((cut) => !isPale(cut.key)),
        fadedLines: [...(view.fadedLines ?? []), ...view.lines.filter((line) => isPale(line[4]))],
        fadedCuts: [...(view.fadedCuts ?? []), ...view.cuts.filter((cut) => isPale(cut.key)).map((cut) => ({ ...cut, faded: true as const }))],
        look: { ...view.look, penOf },
      };
    },
  };
}
