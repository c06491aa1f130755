/*
 * Checks that a change log survives being read, written and read again, starting from untidy
 * Markdown with mixed line ends, brackets, a "v" and capitals, and that errors come beside the
 * entries that could still be read.
 */
import { expect, test } from 'vitest';
import { changelogToMarkdown, parseChangelogMarkdown } from './changelog';

test('headings are read as people write them', () => {
  const text = '# Changelog\r\n\r\n## [1.10.0] – 2026-11-11\r\n- passed over\r\n### ADDED\r\n* Oak chairs \r\nprose\r\n- Tables\r\n\r\n## v1.9.0\n### Fixed\n- Sizes';
  const { changelog, errors } = parseChangelogMarkdown(text);
  expect(changelog).toEqual([{ version: '1.10.0', date: '2026-11-11', added: ['Oak chairs', 'Tables'] }, { version: '1.9.0', date: '', fixed: ['Sizes'] }]);
  expect(errors).toEqual([]);
  // 1.10 is newer than 1.9, whatever order they stand in
  const written = changelogToMarkdown(changelog.toReversed());
  expect(written).toBe('# Changelog\n\n## 1.10.0 - 2026-11-11\n\n### Added\n- Oak chairs\n- Tables\n\n## 1.9.0\n\n### Fixed\n- Sizes\n');
  expect(parseChangelogMarkdown(written).changelog).toEqual(changelog);
});

test('what is wrong is told with its line', () => {
  // Both headings are wrong, yet the version "next" is kept and its list is filled: an error
  // doesn't stop the reading.
  expect(parseChangelogMarkdown('### Added\n## next - soon\n### Fixed\n- a')).toEqual({
    changelog: [{ version: 'next', date: 'soon', fixed: ['a'] }],
    errors: ['line 1: "### Added" comes before any "## version - date" heading', 'line 2: "next" is not MAJOR.MINOR.PATCH'],
  });
  expect(parseChangelogMarkdown('nothing').errors).toEqual(['no "## 1.2.0 - 2026-11-11" headings found']);
});
