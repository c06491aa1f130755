// Makes the compact schema tables from the published EXPRESS texts:
//   node scripts/ifc-schema.mjs FOLDER
// FOLDER holds IFC2X3_TC1.exp, IFC4_ADD2_TC1.exp and IFC4X3_ADD2.exp. The texts themselves are not kept here.
// Writes bim/ifc/schema-tables.ts, bim/ifc/type-codes.ts and bim/ifc/forms/inverse-attributes.ts.
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { crc32 } from 'node:zlib';

/**
 * Taken relative to the working directory. Without it, join throws before anything is written.
 */
const folder = process.argv[2];
/**
 * The order matters: where schemas disagree on an inverse attribute, the earlier one wins. The
 * keys become the names of the exported constants.
 */
const sources = { IFC2X3: 'IFC2X3_TC1.exp', IFC4: 'IFC4_ADD2_TC1.exp', IFC4X3: 'IFC4X3_ADD2.exp' };
const BASE = { REAL: 'r', NUMBER: 'n', INTEGER: 'i', BOOLEAN: 'b', LOGICAL: 'l', STRING: 's', BINARY: 'x' };

/**
 * Comments go first, because one that starts with -- ends at its line break. The patterns in read
 * then rely on single spaces and on text without line breaks.
 */
const clean = (text) => text.replace(/\(\*[\s\S]*?\*\)/g, ' ').replace(/--.*$/gm, ' ').replace(/\s+/g, ' ');

/** "OPTIONAL LIST [1:?] OF UNIQUE IfcX" → { agg, name, opt } */
function typeOf(text) {
  // Each turn of the loop strips one aggregation, so "OPTIONAL LIST [1:?] OF SET [1:?] OF IfcX"
  // gives agg 2, name IfcX and opt true. Bounds and UNIQUE are dropped.
  let rest = text.trim();
  const opt = /^OPTIONAL /i.test(rest);
  rest = rest.replace(/^OPTIONAL /i, '');
  let agg = 0;
  for (;;) {
    const next = rest.replace(/^(LIST|SET|ARRAY|BAG) *(\[[^\]]*\])? *OF +(UNIQUE +)?(OPTIONAL +)?/i, '');
    if (next === rest) break;
    agg++;
    rest = next;
  }
  // Cuts off a width, so "STRING(22) FIXED" becomes STRING and is found in BASE.
  return { agg, name: rest.replace(/ *\(.*$/, '').replace(/ FIXED$/i, '').trim(), opt };
}

/**
 * Expects text that has been through clean. Both maps are filled before any type is resolved, so a
 * declaration may refer to a later one.
 */
function read(text) {
  const types = new Map();
  const entities = new Map();
  for (const [, name, body] of text.matchAll(/\bTYPE (\w+) = (.*?) END_TYPE *;/g)) {
    // Rules that follow the first semicolon of a type are left out.
    const declared = body.split(';')[0].trim();
    const items = /^(?:EXTENSIBLE )?ENUMERATION OF *\((.*)\)/i.exec(declared);
    if (items) types.set(name.toUpperCase(), { name, items: items[1].split(',').map((item) => item.trim()) });
    else if (/^(EXTENSIBLE )?SELECT/i.test(declared)) types.set(name.toUpperCase(), { name, select: /\((.*)\)/.exec(declared)[1].split(',').map((item) => item.trim()) });
    else types.set(name.toUpperCase(), { name, of: typeOf(declared) });
  }
  for (const [, name, body] of text.matchAll(/\bENTITY (\w+)(.*?) END_ENTITY *;/g)) {
    const head = body.slice(0, body.indexOf(';'));
    // The slice keeps the semicolon that ends the head, so the split also works for an entity
    // without attributes of its own. Splitting just after a semicolon leaves the UNIQUE in "LIST
    // OF UNIQUE" alone. The captured keywords stay in the array, each followed by its section.
    const parts = body.slice(body.indexOf(';')).split(/(?<=;) *(DERIVE|INVERSE|UNIQUE|WHERE)\b/);
    const attrs = [];
    for (const row of parts[0].split(';')) {
      const split = /^ *([\w, \\.]+?) *: *(.+)$/.exec(row);
      if (!split || split[1].includes('\\')) continue; // a redeclared attribute keeps its place in the supertype
      // One row can declare several attributes: "A, B : REAL" adds A and then B, in the order of
      // the text.
      for (const one of split[1].split(',')) attrs.push({ name: one.trim(), type: typeOf(split[2]) });
    }
    const back = parts.indexOf('INVERSE');
    // "Own : SET [0:?] OF IfcRel FOR Attr;" becomes "Own=IfcRel.Attr".
    const inverse = back < 0 ? [] : [...parts[back + 1].matchAll(/(\w+) *:[^;]*?(\w+) +FOR +(\w+) *;/g)].map(([, own, relation, attr]) => `${own}=${relation}.${attr}`);
    const at = parts.indexOf('DERIVE');
    // Takes the attributes redeclared through SELF\; a derived attribute that is new in this
    // entity is left out.
    const derived = at < 0 ? [] : [...parts[at + 1].matchAll(/SELF\\\w+\.(\w+) *:/g)].map((match) => match[1]);
    entities.set(name.toUpperCase(), {
      name,
      parent: /SUBTYPE OF *\( *(\w+)/.exec(head.replace(/SUPERTYPE OF *\((?:[^()]|\([^()]*\))*\)/, ''))?.[1] ?? '',
      abstract: /ABSTRACT/.test(head),
      attrs,
      derived,
      inverse,
    });
  }
  /** The base letter of a named type, with the aggregation levels of the types it is defined by. */
  const base = (name) => {
    // Follows defined types down to a base type, entity, enumeration or select. A name found
    // nowhere stops the script before it writes a file.
    const upper = name.toUpperCase();
    if (BASE[upper]) return { agg: 0, letter: BASE[upper] };
    if (entities.has(upper)) return { agg: 0, letter: 'E' };
    const type = types.get(upper);
    if (!type) throw new Error(`unknown type ${name}`);
    if (type.items) return { agg: 0, letter: 'e' };
    if (type.select) return { agg: 0, letter: 'S' };
    // Levels add up: a list of a type that is itself a list of INTEGER gives agg 2 and the letter
    // i.
    const under = base(type.of.name);
    return { agg: type.of.agg + under.agg, letter: under.letter };
  };
  const code = ({ agg, name, opt }) => {
    const upper = name.toUpperCase();
    // The brackets count just the attribute's own aggregation, not the levels inside the named
    // type. An optional list of IfcX, where IfcX is a STRING, gives "[s:X?"; a plain REAL gives
    // "r".
    return '['.repeat(agg) + base(name).letter + (BASE[upper] ? '' : `:${upper.replace(/^IFC/, '')}`) + (opt ? '?' : '');
  };
  const rows = [];
  for (const entity of entities.values()) {
    // Empty fields at the end lose their bars, while empty ones in between keep theirs, so a
    // field's position still tells its meaning. A reader must take missing fields as empty.
    rows.push([entity.name, entity.parent, entity.abstract ? 'a' : '', entity.attrs.map((attr) => `${attr.name}=${code(attr.type)}`).join(';'), entity.derived.join(';')].join('|').replace(/\|+$/, ''));
  }
  const kinds = [];
  for (const type of types.values()) {
    // Unlike in an attribute's code, the brackets here include all levels beneath the type.
    const { agg, letter } = base(type.name);
    kinds.push([type.name, '['.repeat(agg) + letter, (type.items ?? type.select ?? []).join(';')].join('|').replace(/\|+$/, ''));
  }
  // Sorting keeps the rows independent of the order of declarations in the source.
  return { entities: rows.sort(), types: kinds.sort(), inverse: new Map([...entities.values()].map(({ name, inverse }) => [name, inverse])) };
}

const out = [
  '/// The published IFC schemas as compact rows, made by scripts/ifc-schema.mjs. One row an entity:',
  '/// name|supertype|a when abstract|attribute=code;...|attributes redeclared as derived.',
  '/// One row a type: name|code of the underlying type|items of an enumeration or members of a select.',
  '/// Type names in codes are written without their leading IFC.',
  '',
];
/**
 * A set, because schemas share names and a constant exported twice would not compile.
 */
const names = new Set();
const inverses = new Map(); // entity to its inverse attributes; what a later schema says otherwise is left out
for (const [key, file] of Object.entries(sources)) {
  const { entities, types, inverse } = read(clean(readFileSync(join(folder, file), 'latin1')));
  for (const [entity, own] of key === 'IFC2X3' ? [] : inverse) {
    const known = inverses.get(entity) ?? new Map();
    // Keyed by the part before the equals sign, so an attribute already known keeps its first
    // relation and a new one is added.
    for (const one of own) if (!known.has(one.split('=')[0])) known.set(one.split('=')[0], one);
    if (known.size) inverses.set(entity, known);
  }
  for (const row of [...entities, ...types]) names.add(row.split('|')[0].toUpperCase());
  out.push(`export const ${key} = {`, `  entities: \`${entities.join('\n')}\`,`, `  types: \`${types.join('\n')}\`,`, '};');
}
/**
 * Found from the script's own place, so the output lands in the same folder wherever the command
 * is run.
 */
const target = join(dirname(fileURLToPath(import.meta.url)), '../bim/ifc');
writeFileSync(join(target, 'schema-tables.ts'), `${out.join('\n')}\n`);

/**
 * The checksum is taken over the upper-case name, so anything compared with these codes must be in
 * upper case as well. The three header names are added by hand, since they don't come from the
 * rows.
 */
const codes = [...names, 'FILE_DESCRIPTION', 'FILE_NAME', 'FILE_SCHEMA'].map((name) => `export const ${name} = ${crc32(name)};`);
writeFileSync(
  join(target, 'type-codes.ts'),
  `/// The type code of every entity and type of the three schemas, made by scripts/ifc-schema.mjs.\n\n${codes.join('\n')}\n`,
);
writeFileSync(
  join(target, 'forms/inverse-attributes.ts'),
  `/// Inverse attributes of IFC4 and later, made by scripts/ifc-schema.mjs. One row an entity:
/// name|inverse attribute=entity that refers to it.its attribute;...

export const INVERSES = \`${[...inverses].map(([entity, own]) => `${entity}|${[...own.values()].join(';')}`).sort().join('\n')}\`;
`,
);
