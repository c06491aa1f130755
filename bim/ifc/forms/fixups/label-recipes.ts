/// Fix-ups that change what a file says of itself: its header and its GlobalIds.

import { IfcFile } from '../../model';
import { schemaFor } from '../../schema';
import { restated } from '../fit';
import { guidFrom } from './guid-from';
import { stemOf, unchanged, type Line, type Prepare } from './recipes';
import { nameOf, textOf } from './select';

/**
 * The plan only compares; the file is restated when write runs. A schema of "keep" leaves the name
 * as it is, and an empty description leaves the old one alone.
 */
export const headerOnly: Prepare = (files, { schema, description }) => {
  const file = new IfcFile(files[0].bytes);
  const lines: Line[] = [];
  const to = schema === 'keep' ? file.fileSchema : schema;
  if (to !== file.fileSchema) {
    lines.push({ code: 'fixup.header.schema', from: file.fileSchema, to });
    const known = schemaFor(to);
    // One class that the target schema lacks is enough to warn of. It doesn't stop the plan.
    const stranger = [...file.typesPresent().keys()].find((type) => !known.has(type));
    if (stranger) lines.push({ code: 'fixup.header.misfit', schema: to, class: stranger });
  }
  const stated = file.header.description?.[0];
  const before = Array.isArray(stated) ? stated : [];
  const text = description.trim();
  // View definitions are left out and the rest is joined before comparing: "ViewDefinition [A]",
  // "Draft", "two" gives "Draft two", so typing just that changes nothing.
  const said = before.filter((one) => !/^ViewDefinition/i.test(textOf(one))).map(textOf).join(' ');
  if (text && text !== said) lines.push({ code: 'fixup.header.description', text });
  if (!lines.length) return unchanged({ code: 'fixup.header.same' });
  return {
    plan: { ok: true, lines, examples: [] },
    write: () => {
      const out = restated(file, to);
      if (text) {
        // other programs read the view definition from here
        const views = before.filter((one) => /^ViewDefinition/i.test(textOf(one)));
        out.header.raw.FILE_DESCRIPTION = [[...views, text], file.header.description?.[1] ?? '2;1'];
      }
      return [{ name: `${stemOf(files)}-header-only.ifc`, bytes: out.save() }];
    },
  };
};

/**
 * Each new id comes from a seed of file name, old id and, where needed, line number, with nothing
 * random put in.
 */
export const newIds: Prepare = (files) => {
  const [{ name: fileName }] = files;
  const file = new IfcFile(files[0].bytes);
  const seen = new Set<string>();
  const made = file.ofType('IFCROOT', true).map((id) => {
    const from = textOf(file.attr(id, 'GlobalId'));
    // two things with one id become two
    const seed = `${fileName}\n${from}${seen.has(from) || !from ? `\n#${id}` : ''}`;
    seen.add(from);
    return { id, from, to: guidFrom(seed) };
  });
  const named = made.filter(({ id }) => nameOf(file, id)).slice(0, 3);
  const line: Line = { code: 'fixup.ids.new', n: made.length };
  if (!made.length) return unchanged(line);
  return {
    plan: { ok: true, lines: [line], examples: named.map(({ id, from, to }) => ({ code: 'fixup.ids.example', name: nameOf(file, id), from, to })) },
    write: () => {
      for (const { id, to } of made) file.set(id, file.type(id)!, (file.params(id) ?? []).with(0, to));
      return [{ name: `${stemOf(files)}-new-ids.ifc`, bytes: file.save() }];
    },
  };
};
