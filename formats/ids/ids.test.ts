/*
 * Holds the reading of IDS files to its rules, from single patterns and values up to a whole file.
 * The smaller tests are mainly tables of cases, and several carry the input along in the expected
 * and the actual result, so that a failure shows which case it was. The last test closes the
 * circle: it reads a file, tells its facets in words, writes it out and reads that again. The
 * tests share a constant file text and otherwise keep nothing between them.
 */
import { expect, it, test } from 'vitest';
import { cardinalityOf, facetText, readIds } from './ids';
import { equalsText, matchValue, nearlyEqual, paramText, valueText, type IfcValue } from './values';
import { readTyped, typedText, writeIds } from './write';
import { XsdRegexError, xsdPattern } from './xsd-regex';

test('patterns match a whole text as XML Schema reads them', () => {
  const cases: [string, string[], string[]][] = [
    [String.raw`\d{3}`, ['123', '٣٤٥'], ['1234', '12', 'a123']],
    ['EI(30|60|90)', ['EI30', 'EI90'], ['EI45', 'EI3060']],
    ['[A-Z]{2}-[0-9]+', ['AB-1'], ['AB1', 'ab-1']],
    ['[a-z-[aeiou]]+', ['xyz'], ['xaz', '-']],
    ['[^0-9a]*', ['', 'xyz-'], ['x1', 'a']],
    [String.raw`[\w\-.]+@x`, ['a-b.c@x'], ['a b@x', '@x']],
    ['^a$', ['^a$'], ['a']], // these two stand for themselves
    ['a.c', ['abc', 'a😀c'], ['a\nc', 'ac']],
    [String.raw`\p{Lu}\P{Lu}`, ['Ab', 'Éé'], ['ab', 'AB']],
    [String.raw`\p{IsGreek}+`, ['αβγ'], ['abc']],
    [String.raw`\P{IsBasicLatin}`, ['é'], ['e']],
    [String.raw`\i\c*`, ['_a-1', ':x'], ['1a', '-']],
    [String.raw`\S\s\D`, ['a b'], ['a 1', '  b']],
    ['(a*)*b?', ['', 'aaab'], ['ba']],
    ['(ab){2,3}', ['abab', 'ababab'], ['ab', 'abababab']],
    ['x{0}y{2,}', ['yy', 'yyyy'], ['xyy', 'y']],
    ['a|', ['a', ''], ['b']],
    ['[a\\]-]', ['a', ']', '-'], ['b']],
  ];
  for (const [xsd, yes, not] of cases) {
    const { source, test: matches } = xsdPattern(xsd);
    // The group makes both anchors hold for the whole pattern; without it a| would become ^a|$,
    // which finds its empty end in "b" too.
    const form = new RegExp(`^(?:${source})$`, 'v'); // what people read says the same
    expect([xsd, yes.filter(matches), not.filter(matches), yes.filter((text) => form.test(text)), not.filter((text) => form.test(text))]).toEqual([xsd, yes, [], yes, []]);
  }
  // The last one is well formed but comes to 99 × 99 × 99 = 970299 copies of a, and must be
  // refused as well. The second argument of expect names the pattern when one gets through.
  for (const xsd of ['(a', 'a)', '[a', '*', 'a{2,1}', String.raw`\q`, '[z-a]', 'a{1', '((a{99}){99}){99}']) expect(() => xsdPattern(xsd), xsd).toThrow(XsdRegexError);
  expect(() => xsdPattern(String.raw`\P{IsNowhere}`)).toThrow(String.raw`Unknown Unicode block \p{IsNowhere}`);
  expect(() => xsdPattern(String.raw`\p{Xx}`)).toThrow(String.raw`Unknown Unicode category \p{Xx}`);
});

test('a hostile pattern takes no longer than another', () => {
  const start = process.cpuUsage();
  // There is no b at the end, so a matcher that backtracks would try the countless ways of sharing
  // 2000 letters among the nested stars before it gave up.
  expect(xsdPattern('(a|a|aa)*(a*)*b').test('a'.repeat(2000))).toBe(false);
  // cpuUsage counts in microseconds, so the limit is 1000 ms of processor time; waiting for other
  // programs doesn't count.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000);
});

test('values of a file against texts of the standard', () => {
  const real = (v: number): IfcValue => ({ kind: 'real', v });
  const cases: [string, IfcValue, boolean][] = [
    ['a', { kind: 'string', v: 'a' }, true], ['a ', { kind: 'string', v: 'a' }, false], ['A', { kind: 'enum', v: 'a' }, false],
    ['0.999999', real(1), true], ['1.0001', real(1), false], ['1e3', real(1000), true], ['one', real(1), false], ['42,0', real(42), false],
    ['42', { kind: 'integer', v: 42 }, true], ['42.0', { kind: 'integer', v: 42 }, false],
    ['1', { kind: 'boolean', v: true }, true], ['TRUE', { kind: 'boolean', v: true }, false], ['false', { kind: 'boolean', v: false }, true],
    ['false', { kind: 'logical', v: 'unknown' }, false], ['#5', { kind: 'ref', v: 5 }, false], ['(a)', { kind: 'list', v: [] }, false],
  ];
  for (const [text, value, equal] of cases) expect([text, value, equalsText(text, value)]).toEqual([text, value, equal]);
  // Around 1 a difference of 2e-6 still passes and 2.1e-6 doesn't. Infinity minus itself is NaN,
  // so a check of the difference alone would fail the third pair.
  expect([nearlyEqual(0.999998, 1), nearlyEqual(0.9999979, 1), nearlyEqual(Infinity, Infinity)]).toEqual([true, false, true]);
  expect([valueText({ kind: 'list', v: [real(1 / 3), { kind: 'ref', v: 7 }] }), valueText({ kind: 'logical', v: 'unknown' })]).toEqual(['(0.333333333, #7)', 'unknown']);
});

test('restrictions are typed, matched and told', () => {
  // What is typed, values that pass, values that don't, and the wording of paramText where it
  // differs from what was typed.
  const cases: [string, (string | number)[], (string | number)[], string?][] = [
    ['EI30', ['EI30'], ['EI60']],
    ['EI30 | EI60', ['EI30', 'EI60'], ['EI30 | EI60']],
    [String.raw`/EI\d+/`, ['EI30'], ['EI'], String.raw`/EI\p{Nd}+/`],
    ['≥ 0.9, < 2', [0.9, 1.99], [0.8, 2]],
    ['> 2', [2.1], [2]],
  ];
  const valueOf = (each: string | number): IfcValue => (typeof each === 'number' ? { kind: 'real', v: each } : { kind: 'string', v: each });
  for (const [typed, yes, not, told = typed.replace(String.raw`\d`, String.raw`[\p{Nd}]`)] of cases) {
    const value = readTyped(typed)!;
    const hits = (list: (string | number)[]) => list.filter((each) => matchValue(value, valueOf(each)));
    expect([typedText(value), hits(yes), hits(not), paramText(value)]).toEqual([typed, yes, [], told]);
  }
  expect(paramText({ enumeration: ['a', 'b'], minLength: 2, maxLength: 10, length: 3 })).toBe('a | b; |x| = 3; 2 ≤ |x| ≤ 10');
  // This character takes two UTF-16 units, so ten of them have a length of 20 in JavaScript and
  // still must pass a limit of 10: characters are counted, not units.
  expect([2, 10, 11].map((n) => matchValue({ minLength: 2, maxLength: 10 }, { kind: 'string', v: '😀'.repeat(n) }))).toEqual([true, true, false]);
});

test('how often something is asked for', () => {
  // An unknown cardinality gives way to use, and an unknown use means required, hence the second
  // case.
  const cases = [[{ cardinality: 'optional', use: 'prohibited' }, 'optional'], [{ cardinality: 'odd', use: 'x' }, 'required'], [{ use: 'prohibited' }, 'prohibited'], [{ minOccurs: '0', maxOccurs: '0' }, 'prohibited'], [{ minOccurs: '0' }, 'optional'], [{}, 'required']] as const;
  for (const [attributes, cardinality] of cases) expect(cardinalityOf(attributes)).toBe(cardinality);
});

/**
 * The first specification has 0 and unbounded on its applicability, which makes it optional, the
 * second 0 and 0, which makes it prohibited. The names carry a prefix that reading must do
 * without.
 */
const DOORS = `<?xml version="1.0" encoding="UTF-8"?>
<ids:ids xmlns:ids="http://standards.buildingsmart.org/IDS" xmlns:xs="http://www.w3.org/2001/XMLSchema">
  <ids:info><ids:title>Doors &amp; more</ids:title><ids:version>3</ids:version></ids:info>
  <ids:specifications>
    <ids:specification name="Fire" ifcVersion="IFC2X3 IFC4" identifier="F1" instructions="Ask Ana">
      <ids:applicability minOccurs="0" maxOccurs="unbounded">
        <ids:entity><ids:name><xs:restriction base="xs:string"><xs:enumeration value="IFCDOOR"/><xs:enumeration value="IFCWINDOW"/></xs:restriction></ids:name><ids:predefinedType><ids:simpleValue>DOOR</ids:simpleValue></ids:predefinedType></ids:entity>
        <ids:partOf relation="IFCRELCONTAINEDINSPATIALSTRUCTURE"><ids:entity><ids:name><ids:simpleValue>IFCSPACE</ids:simpleValue></ids:name></ids:entity></ids:partOf>
      </ids:applicability>
      <ids:requirements description="x">
        <ids:property dataType="IfcLabel" cardinality="optional" uri="https://example.org/f"><ids:propertySet><ids:simpleValue>Pset_DoorCommon</ids:simpleValue></ids:propertySet><ids:baseName><ids:simpleValue>FireRating</ids:simpleValue></ids:baseName><ids:value><xs:restriction base="xs:string"><xs:pattern value="EI[0-9]+"/></xs:restriction></ids:value></ids:property>
        <ids:classification><ids:value><ids:simpleValue>B20</ids:simpleValue></ids:value><ids:system><ids:simpleValue>UniFormat</ids:simpleValue></ids:system></ids:classification>
        <ids:attribute><ids:name><ids:simpleValue>Name</ids:simpleValue></ids:name></ids:attribute>
        <ids:material/>
      </ids:requirements>
    </ids:specification>
    <ids:specification name="None" ifcVersion="IFC4"><ids:applicability minOccurs="0" maxOccurs="0"><ids:entity><ids:name><ids:simpleValue>IFCBUILDINGELEMENTPROXY</ids:simpleValue></ids:name></ids:entity></ids:applicability></ids:specification>
  </ids:specifications>
</ids:ids>`;

it('a file is read, told, and comes back from writing as it was', () => {
  const document = readIds(DOORS);
  const [doors, none] = document.specifications;
  expect([document.info.title, doors.cardinality, none.cardinality, doors.ifcVersion]).toEqual(['Doors & more', 'optional', 'prohibited', ['IFC2X3', 'IFC4']]);
  expect([...doors.applicability, ...doors.requirements].map(facetText)).toEqual([
    'IFCDOOR | IFCWINDOW [DOOR]', 'IFCRELCONTAINEDINSPATIALSTRUCTURE IFCSPACE', 'Pset_DoorCommon.FireRating (IFCLABEL) = /EI[0-9]+/', 'UniFormat B20', 'Name', '*',
  ]);
  // Turning it into JSON and back drops functions such as the test of a pattern, which would
  // differ between two readings even when the patterns are the same.
  const plain = (value: unknown) => JSON.parse(JSON.stringify(value)) as typeof document;
  const again = plain(readIds(writeIds(document)));
  // Requirements are put in order of kind on both sides, so the order of kinds in the written file
  // doesn't matter; that of the applicability does. The copy keeps sort from changing the
  // document.
  const byKind = ({ specifications }: typeof document) => specifications.map((each) => ({ ...each, requirements: [...each.requirements].sort((a, b) => a.kind.localeCompare(b.kind)) }));
  expect(byKind(again)).toEqual(byKind(plain(document)));
  expect(again.info).toEqual(document.info);
  // The second text is well formed and fails on the name of its root; the third leaves its
  // elements open.
  for (const text of ['', '<a/>', '<ids><b>', 'no']) expect(() => readIds(text)).toThrow();
});
