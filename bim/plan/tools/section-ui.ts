/// A section of the properties panel about elements that the plan's tools drew in the model in front.

import type { Dispose } from '../../../base/dispose';
import type { HalvynContext, SectionContent } from '../../core/state';
import type { DrawKit } from '../draw/kit';

const MOST = 200; // picked elements whose properties are shown together

/// `content` gets the line ids of what is picked, and gives nothing when it isn't all its own.
export const drawnSection = (app: HalvynContext, kit: () => DrawKit, id: string, content: (ids: ReadonlySet<number>) => SectionContent[] | null): Dispose =>
  app.properties.section({
    id,
    order: 10,
    content: ({ entry, ids }) => (entry !== app.cur() || ids.length > MOST || !kit().S.levels.length ? null : content(new Set(ids))),
  });
