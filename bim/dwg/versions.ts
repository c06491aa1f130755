/// The versions of the DWG format, by the mark that a file begins with, as people know them: by the year of the
/// programs that came with them.

export const VERSIONS = [
  ['AC1032', '2018'],
  ['AC1027', '2013'],
  ['AC1024', '2010'],
  ['AC1021', '2007'],
  ['AC1018', '2004'],
  ['AC1015', '2000'],
] as const;

const OLDER = [
  ['AC1014', 'R14'],
  ['AC1012', 'R13'],
  ['AC1009', 'R12'],
] as const;

/// "DWG 2018" for "AC1032"; a mark without a name stays as it is.
export function formatName(mark: string): string {
  const name = [...VERSIONS, ...OLDER].find(([own]) => own === mark)?.[1];
  return name ? `DWG ${name}` : mark;
}
