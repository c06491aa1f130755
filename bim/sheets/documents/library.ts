/// Templates that the library service offers. What it sends is checked before anything of it is shown.

import { refuse } from '../../../base/refusal';
import { getJson, type Asked } from '../../core/library-service';
import { line, listOf, recordOf } from '../../write/rows';
import type { DocTemplate } from './records';

const MOST = 100; // templates in the list
const LONGEST = 100_000; // characters

export interface OfferedTemplate {
  uuid: string;
  name: string;
}

export async function libraryTemplates(asked?: Asked): Promise<OfferedTemplate[]> {
  const { items } = recordOf(await getJson(`/items?kind=template&per=${MOST}`, asked));
  return listOf(items).slice(0, MOST).flatMap((each) => {
    const { uuid, name, kind } = recordOf(each);
    // older services list all kinds
    return typeof uuid === 'string' && uuid && line(name) && (kind === undefined || kind === 'template') ? [{ uuid, name: line(name) }] : [];
  });
}

export async function libraryTemplate(uuid: string, asked?: Asked): Promise<DocTemplate> {
  // Two requests are needed: the item's record gives the number of its latest known version, and
  // the content is then read from that version's item.json. Encoding keeps a slash or question
  // mark in the uuid from changing the path.
  const place = `/items/${encodeURIComponent(uuid)}`;
  const { version } = recordOf(recordOf(await getJson(place, asked)).item);
  if (typeof version !== 'number') refuse('docs.lib.bad');
  const item = recordOf(await getJson(`${place}/${version}/item.json`, asked));
  const { text } = recordOf(item.template);
  // Stricter than the list, where a missing kind passes: here the item has to say that it is a
  // template. A text that is too long is refused, not cut.
  if (item.kind !== 'template' || !line(item.name) || typeof text !== 'string' || !text.trim() || text.length > LONGEST) return refuse('docs.lib.bad');
  // The prefix keeps the id apart from those of the project, which readTemplates takes only as
  // "doc-" and digits.
  return { id: `lib:${uuid}`, name: line(item.name), text: text.replace(/\r\n?/g, '\n') };
}
