/*
 * Checks the reading and writing of STEP text, the schema lookups and the line model on small
 * inputs built in memory. Snippets go as bytes to the parser and through the formatters. Whole
 * files go into an `IfcFile`, are edited by id and judged by the DATA section that saving gives.
 * Some tests ask for an index before they edit: only one that exists already has to be kept up to
 * date by the writes, while a later one would simply be built from the final lines.
 */
import { describe, expect, it } from 'vitest';
import { IfcFile } from './model';
import { schemaFor, typeCode } from './schema';
import { DERIVED, decodeString, findToken, formatReal, formatString, formatValue, parseParams, scanStep, statementEnd, stepString } from './step';
import type { StepValue } from './types';

const bytes = (text: string) => new TextEncoder().encode(text);
/**
 * Both `data` and `header` have to end with a line break, or be empty, so that ENDSEC starts a
 * line of its own.
 */
const whole = (data: string, header = "FILE_NAME('a','t',(''),(''),'','','');\nFILE_SCHEMA(('IFC4'));\n") =>
  bytes(`ISO-10303-21;\nHEADER;\n${header}ENDSEC;\nDATA;\n${data}ENDSEC;\nEND-ISO-10303-21;\n`);
/**
 * The header's own ENDSEC comes before the cut at DATA, so the first one after it closes the data.
 * Test lines must not contain either word with its semicolon.
 */
const dataOf = (file: Uint8Array) => new TextDecoder().decode(file).split('DATA;\n')[1].split('ENDSEC;')[0];

describe('STEP text', () => {
  it('ends a statement only at its own semicolon', () => {
    const text = `#1=IFCLABEL('a;b''c;',"0;1"/* ; */);`;
    expect(statementEnd(bytes(text), 0, text.length)).toBe(text.length - 1);
  });

  it('finds a token only where a statement begins', () => {
    const at = (text: string) => findToken(bytes(text), 'DATA', 0, text.length);
    // In the third text the quoted DATA and the one in the comment are passed over: the statement
    // takes 11 bytes, the comment 11 and the space one, which gives 23.
    expect([at('DATAX;'), at('data;'), at("A('DATA;');/* DATA; */ DATA ;"), at('X DATA;')]).toEqual([-1, 0, 23, -1]);
  });

  it('reads strings with quotes, escapes and unescaped text of other programs', () => {
    const read = (text: string | Uint8Array) => {
      const raw = typeof text === 'string' ? bytes(text) : text;
      return decodeString(raw, 0, raw.length);
    };
    expect(read("a''\\\\b")).toBe("a'\\b");
    // `\S\` adds 128 to the code of the next character: "i" is 0x69, and 0xE9 is "é".
    expect(read('Caf\\X2\\00E9\\X0\\ \\X4\\0001F600\\X0\\ \\X\\E9 \\S\\i')).toBe('Café 😀 é é');
    expect(read('Café')).toBe('Café');
    // A lone E9 is not valid UTF-8, so it has to be taken as a single-byte character, unlike the
    // two bytes of "é" above.
    expect(read(Uint8Array.of(0xe9))).toBe('é');
  });

  it('writes strings so that they read back', () => {
    for (const text of ["O'Neil", 'a\\b\n', '日本 😀 é', '']) {
      for (const written of [formatString(text), stepString(text)]) {
        const raw = bytes(written);
        // Printable ASCII only, so even the line break in the second text has to be written as an
        // escape.
        expect(raw.every((c) => c >= 0x20 && c < 0x7f)).toBe(true);
        expect(decodeString(raw, 1, raw.length - 1)).toBe(text);
      }
    }
    expect(formatString('日本')).toBe("'\\X2\\65E5672C\\X0\\'");
  });

  it('writes reals with a point and back to the same number', () => {
    // Minus zero loses its sign, which is why it is missing from the round trip below: `toBe`
    // tells -0 from 0. From 1e21 up and below 1e-6 JavaScript itself turns to exponents, without
    // the point that STEP wants.
    const cases: [number, string][] = [[-0, '0.'], [3, '3.'], [0.25, '0.25'], [1e21, '1.E21'], [1.5e-7, '1.5E-7'], [123456789012, '123456789012.']];
    for (const [value, text] of cases) expect(formatReal(value)).toBe(text);
    expect(() => formatReal(NaN)).toThrow('A real value must be finite');
    for (const value of [0.1, 1 / 3, 5e-324, 1.7976931348623157e308, 123456.789012345]) {
      const text = `(${formatReal(value)})`;
      expect(parseParams(bytes(`${text};`), 0, text.length)[0]).toBe(value);
    }
  });

  it('reads and writes every form of value', () => {
    const text = `($,*,1,-2.5E-3,'x',"0A",#12,.T.,.NOTDEFINED.,IFCLABEL('y'),((1,2),()))`;
    const values = parseParams(bytes(`${text};`), 0, text.length);
    expect(values[1]).toBe(DERIVED);
    // The number comes back equal but not in its old spelling, so an edited line may look
    // different where its values are the same.
    expect(`(${values.map((one) => formatValue(one)).join(',')})`).toBe(text.replace('-2.5E-3', '-0.0025'));
    for (const bad of ['(1 2)', '(1', '(#)', "('a)", '(.A)', '(1..2)']) expect(() => parseParams(bytes(`${bad};`), 0, bad.length)).toThrow();
  });
});

describe('the schema tables', () => {
  it('know attributes, subtypes and type codes', () => {
    const schema = schemaFor(' ifc4 ');
    // Inherited attributes come first. The order matters because `attr` uses the place of a name
    // as the index into a line's parameters.
    expect(schema.entity('IFCWALL')!.attrs.map((attr) => attr.name)).toEqual(['GlobalId', 'OwnerHistory', 'Name', 'Description', 'ObjectType', 'ObjectPlacement', 'Representation', 'Tag', 'PredefinedType']);
    expect(schema.isA('IFCWALLSTANDARDCASE', 'IFCELEMENT')).toBe(true);
    expect(schema.entity('IFCSIUNIT')!.derived.has('Dimensions')).toBe(true);
    // The model looks at the last letter alone to decide whether numbers are written as reals, so
    // a list mark in front does not disturb it.
    expect([schema.typeCode('IFCPOSITIVELENGTHMEASURE'), schema.typeCode('IFCCOMPOUNDPLANEANGLEMEASURE')]).toEqual(['r', '[i']);
    expect([typeCode('ifcproject'), typeCode('IFCWALL'), typeCode('FILE_NAME')]).toEqual([103090709, 2391406946, 1390159747]);
    expect([schemaFor('IFC4X3_ADD2').name, schemaFor('IFC4X1').name, schemaFor('IFC2X3').name]).toEqual(['IFC4X3', 'IFC4', 'IFC2X3']);
    expect(schemaFor('CONFIG_CONTROL_DESIGN').guessed).toBe(true);
  });
});

describe('the line model', () => {
  // `1.E-2` shows whether bytes were copied, since a formatted value would be spelt otherwise. #3
  // also refers to #4 before that line appears.
  const data = "#1=IFCCARTESIANPOINT((0.,1.E-2));\n#2=IFCWALL('g',$,'Wall',$,$,$,$,$,$);\n#3=IFCRELVOIDSELEMENT('r',$,$,$,#2,#4);\n#4=IFCOPENINGELEMENT('o',$,$,$,$,$,$,$,$);\n";

  it('saves untouched records byte for byte, and a changed one in its place', () => {
    const file = new IfcFile(whole(data));
    expect(dataOf(file.save())).toBe(data);
    // `params` hands out the model's own cached list. Changing it in place would alter what is
    // read without marking the line as edited, and saving would still copy the old bytes.
    const params = [...file.params(2)!];
    params[2] = 'Wand';
    file.set(2, 'ifcwall', params);
    expect(dataOf(file.save())).toBe(data.replace("'Wall'", "'Wand'"));
    file.remove(1);
    file.set(9, 'IFCCARTESIANPOINT', [[1, 2]]);
    // #9 has no scanned record to stand in for, so it follows after the others. Its whole numbers
    // get points because the schema calls coordinates reals.
    expect(dataOf(file.save())).toBe(`${data.replace("'Wall'", "'Wand'").split('\n').slice(1).join('\n')}#9=IFCCARTESIANPOINT((1.,2.));\n`);
  });

  it('writes records of other forms with their own parameters', () => {
    const file = new IfcFile(whole("# 1 = ifcwall ( 'a;b' , $ ) ;\r\n/* x */#2=(IFCA(1)IFCB('x'));\r\n"));
    expect(file.params(1)).toEqual(['a;b', null]);
    expect(file.complex(2)).toEqual([{ type: 'IFCA', params: [1] }, { type: 'IFCB', params: ['x'] }]);
    // Only the part before the "(" is written anew; from there to the ";" the bytes are copied,
    // inner spaces included. The comment between the records and the carriage returns are dropped.
    expect(dataOf(file.save())).toBe("#1=IFCWALL( 'a;b' , $ ) ;\n#2=(IFCA(1)IFCB('x'));\n");
  });

  it('keeps one record of an id that stands twice, the later', () => {
    const file = new IfcFile(whole("#1=IFCWALL('old');\n#1=IFCWALL('new');\n"));
    expect(file.ofType('IFCWALL')).toEqual([1]);
    file.set(1, 'IFCWALL', ['edited']);
    expect(dataOf(file.save())).toBe("#1=IFCWALL('edited');\n");
  });

  it('keeps its inverse and reference indexes true through any edits', () => {
    const file = new IfcFile(whole(data));
    const fresh = () => new IfcFile(file.save());
    const same = () => {
      const again = fresh();
      // Lists are sorted because the order of referrers may differ: a rebuilt index follows the
      // saved file, where new lines stand last.
      const sorted = (of: IfcFile) => [...of.inverse('IFCRELVOIDSELEMENT', 'RelatingBuildingElement')].map(([to, from]) => [to, [...from].sort()]);
      expect(sorted(file)).toEqual(sorted(again));
      for (let id = 1; id < 12; id++) expect([...(file.refIndex().get(id) ?? [])].sort()).toEqual([...(again.refIndex().get(id) ?? [])].sort());
    };
    // Builds both indexes now, so that the edits below must update them.
    same();
    file.set(7, 'IFCRELVOIDSELEMENT', ['s', null, null, null, { ref: 2 }, { ref: 4 }]);
    // Written after 7 but lower, so it has to be put between 3 and 7 in the list, not at its end.
    file.set(5, 'IFCRELVOIDSELEMENT', ['t', null, null, null, { ref: 2 }, { ref: 4 }]);
    same();
    expect(file.inverse('IFCRELVOIDSELEMENT', 'RelatingBuildingElement').get(2)).toEqual([3, 5, 7]);
    file.set(3, 'IFCWALL', ['now a wall']);
    file.remove(7);
    same();
    expect(file.inverse('IFCRELVOIDSELEMENT', 'RelatingBuildingElement').get(2)).toEqual([5]);
  });

  it('stays in step with lines written while an index is being built', async () => {
    const relations = [10, 20, 30].map((id) => `#${id}=IFCRELVOIDSELEMENT('r',$,$,$,#2,#4);\n`).join('');
    const file = new IfcFile(whole(data + relations));
    const relation = (element: number): StepValue[] => ['s', null, null, null, { ref: element }, { ref: 4 }];
    let turn = 0;
    const yieldFn = async () => {
      // With `sliceMs` 0 the build pauses after each line. At the second pause 3 and 10 are in the
      // index, 20 and 30 are not.
      if (++turn === 2) {
        file.set(3, 'IFCRELVOIDSELEMENT', relation(7)); // passed already
        file.set(30, 'IFCRELVOIDSELEMENT', relation(7)); // still to come
        file.set(25, 'IFCRELVOIDSELEMENT', relation(2)); // new
        file.remove(20);
      }
    };
    const found = await file.inverseAsync('IFCRELVOIDSELEMENT', 'RelatingBuildingElement', { yieldFn, sliceMs: 0 });
    // #30 was indexed by its own write, and the build must then skip it, or it would be listed
    // twice under 7.
    expect([...found].sort()).toEqual([[2, [10, 25]], [7, [3, 30]]]);
    expect(file.inverse('IFCRELVOIDSELEMENT', 'RelatingBuildingElement')).toBe(found);
  });

  it('lets a line that does not read be replaced', () => {
    const file = new IfcFile(whole(`${data}#5=IFCRELVOIDSELEMENT('r',$,,#2);\n`));
    expect(() => file.params(5)).toThrow();
    // `attr` finds the line already marked as unreadable, so the problem is told once, not twice.
    expect([file.readable(5), file.attr(5, 'GlobalId'), file.errors.length]).toEqual([null, null, 1]);
    // #5 has just four parameters and the attribute is the fifth, so the inverse misses it. The
    // reference index looks for "#" in the raw bytes and does count its #2, as the end of this
    // test shows.
    expect(file.inverse('IFCRELVOIDSELEMENT', 'RelatingBuildingElement').get(2)).toEqual([3]);
    file.refIndex();
    file.set(5, 'IFCWALL', ['whole again']);
    expect(file.readable(5)).toEqual(['whole again']);
    expect(file.refIndex().get(2)).toEqual([3]);
    file.restore(5);
    expect(file.refIndex().get(2)).toEqual([3, 5]);
    expect(dataOf(file.save())).toContain("#5=IFCRELVOIDSELEMENT('r',$,,#2);\n");
  });

  it('answers the same with dense and with sparse ids', () => {
    // An id this high is far over the limit for an array by id, so records are found through a
    // map. #9 is referred to but does not exist.
    const file = new IfcFile(whole("#4000000000=IFCWALL('far');\n#2=IFCWALL('near',#4000000000,#9);\n"));
    expect(file.params(4000000000)).toEqual(['far']);
    expect([file.refIndex().get(4000000000), file.refIndex().get(9)]).toEqual([[2], [2]]);
    // File order, not id order: a single type without edits is not sorted.
    expect(file.ofType('IFCWALL')).toEqual([4000000000, 2]);
    expect(() => file.set(2.5, 'IFCWALL', [])).toThrow('A line id must be a positive whole number.');
  });

  it.each(['\n', '\r\n'])('loses one line, not the rest, to a quote that was not doubled', (lineEnd) => {
    // The stray quote in #1 leaves a string open that would swallow #2. #3 is sound although its
    // string holds a semicolon right before a line break, so recovery must not cut it there.
    const file = new IfcFile(whole(["#1=IFCWALL('O'Neil');", "#2=IFCWALL('two');", "#3= IFCWALL('a;", " b','three');", ''].join(lineEnd)));
    expect(file.ids()).toEqual([1, 2, 3]);
    expect([1, 2, 3].map((id) => file.readable(id))).toEqual([null, ['two'], [`a;${lineEnd} b`, 'three']]);
  });

  it('notes what does not read and goes on', () => {
    const index = scanStep(whole('#1=IFCWALL($);\nnonsense;\n#x=IFCWALL($);\n#3=IFCWALL($);\n'));
    expect([...index.ids]).toEqual([1, 3]);
    expect(index.errors).toHaveLength(2);
  });
});

it('keeps the spelling of the header, but for the time stamp', () => {
  // The name holds a semicolon and a line break, so neither ends the entry. The spaces before the
  // brackets would be lost if the entries were formatted anew.
  const header = "FILE_DESCRIPTION ((''), '2;1');\nFILE_NAME ('a;\nb', '2016-11-11T10:59:10', (''), (''), 'x', 'y', '');\nFILE_SCHEMA (('IFC4'));\n";
  const saved = new TextDecoder().decode(new IfcFile(whole('', header)).save({ stamp: '2026-01-01T00:00:00' }));
  expect(saved).toBe(new TextDecoder().decode(whole('', header.replace('2016-11-11T10:59:10', '2026-01-01T00:00:00'))));
});
