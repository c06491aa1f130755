/*
 * Checks how linkTo resolves a location, then how scanModel judges a file's text and reads its
 * links. Both work on the same small folder of in-memory files.
 */
import { expect, test } from 'vitest';
import { fromFile, hostFile } from '../../../shell/files/host-file';
import { linkTo, scanModel } from './scan';

const at = (path: string, text = '') => ({ path, file: fromFile(new File([text], path.split('/').at(-1)!)) });
/**
 * Only the last file has a path on disk, which lets an absolute location match it exactly.
 */
const files = [at('arch/House.ifc'), at('struct/Frame.ifc'), at('old/Site.ifc'), { path: 'x/Abs.ifc', file: hostFile({ name: 'Abs.ifc', path: 'C:\\jobs\\x\\Abs.ifc' }) }];

// From arch/House.ifc, ".." drops arch, which leaves struct/frame.ifc; case is ignored.
test.each([
  ['../struct/frame.ifc', 'found', 'struct/Frame.ifc'],
  ['C:\\jobs\\x\\Abs.ifc', 'found', 'x/Abs.ifc'],
  ['D:\\elsewhere\\Site.ifc', 'found_by_name', 'old/Site.ifc'],
  ['Garden.ifc', 'missing', undefined],
  ['https://example.org/a.ifc', 'library', undefined],
])('a link to %s is %s', (location, state, path) => expect(linkTo(location, '', 'arch/House.ifc', files)).toEqual(expect.objectContaining({ state, ...(path && { path }) })));

test('a model says whether it is whole, and what it links', async () => {
  const whole = "ISO-10303-21;\n#1=IFCDOCUMENTREFERENCE('../struct/Frame.ifc','link-1','O''Hara');\nEND-ISO-10303-21;\n";
  const status = async (text: string) => (await scanModel(at('arch/House.ifc', text), files)).status;
  expect(await scanModel(at('arch/House.ifc', whole), files)).toEqual({ status: 'ok', links: [{ name: "O'Hara", state: 'found', path: 'struct/Frame.ifc' }] });
  // The first 60 characters lack the end mark, so the file is truncated. The leading x keeps the
  // end but spoils the start, which is an error.
  expect([await status(whole.slice(0, 60)), await status(`x${whole}`)]).toEqual(['truncated', 'error']);
});
