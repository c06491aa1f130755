/*
 * Checks that the form of a file is told from its first bytes, and that ifcXML, IFCX and zipped
 * models end up as STEP text.
 */
import { zipSync } from 'fflate';
import { expect, it } from 'vitest';
import { asStep, formOf } from './as-step';

const bytes = (text: string) => new TextEncoder().encode(text);
const step = bytes('ISO-10303-21;\nHEADER;\nENDSEC;\nDATA;\nENDSEC;\nEND-ISO-10303-21;\n');
/**
 * The byte order mark in front must be stripped before `formOf` can see the `<`.
 */
const xml = bytes('\ufeff<?xml version="1.0"?><IfcProject type="IfcProject"><name type="IfcLabel" value="P"/></IfcProject>');
const ifcx = bytes('{"data":[{"path":"p","attributes":{"bsi::ifc::class":{"code":"IfcProject"}}}]}');

it('tells the form by how a file begins', () => {
  expect([step, xml, ifcx, zipSync({ 'a.ifc': step })].map(formOf)).toEqual(['ifc', 'ifcxml', 'ifcx', 'zip']);
});

it('gives the STEP text behind every form', async () => {
  // `toBe` demands the same array back, not an equal copy.
  expect((await asStep(step)).bytes).toBe(step);
  for (const one of [xml, ifcx, zipSync({ 'notes.txt': bytes('x'), 'model.ifcXML': xml })]) {
    const { bytes: out } = await asStep(one);
    expect(new TextDecoder().decode(out)).toContain('IFCPROJECT(');
  }
  await expect(asStep(zipSync({ 'notes.txt': bytes('x') }))).rejects.toThrow('There is no IFC model in the zip file');
});
