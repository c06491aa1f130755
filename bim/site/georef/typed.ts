/// Coordinates as people type or paste them.

/// A number with blanks, apostrophes or commas between its thousands, and a decimal point or comma.
export function numberOf(typed: string): number {
  if (/[.,]\d+\s+\d/.test(typed)) return NaN; // two numbers
  let text = typed.trim().replace(/^[+]/, '').replace(/[\s'’\u00a0\u202f]|(m|ft|°)$/gi, '').replace(/−/g, '-');
  if (/^-?\d{1,3}(,\d{3})+(\.\d+)?$/.test(text)) text = text.replaceAll(',', '');
  else if (/^-?\d{1,3}(\.\d{3}){2,}(,\d+)?$/.test(text) || /^-?\d{1,3}(\.\d{3})+,\d+$/.test(text)) text = text.replaceAll('.', '').replace(',', '.');
  else text = text.replace(',', '.');
  return /^-?(\d+\.?\d*|\.\d+)$/.test(text) ? Number(text) : NaN;
}

/// An angle in degrees, or in degrees, minutes and seconds, with a minus or the letter of its hemisphere.
export function angleOf(typed: string): number {
  const text = typed.trim();
  const parts = text.replace(/(\d),(\d)/g, '$1.$2').match(/\d+(\.\d+)?/g)?.map(Number) ?? [];
  if (!parts.length || parts.length > 3 || /[^\d\s.,°º'’′"”″NSEWO+−-]/i.test(text) || parts.slice(1).some((part) => part >= 60)) return NaN;
  const size = parts.reduce((sum, part, at) => sum + part / 60 ** at, 0);
  return /^[-−]|[SW]/i.test(text) ? -size : size;
}

/// Two coordinates in one text, as maps and lists give them when they are copied: "47.3769, 8.5417", "2683141 1247500".
export function pairOf(typed: string): [string, string] | null {
  const text = typed.trim();
  const parts = text.split(/\s*[;/\t]\s*|,\s+/).filter(Boolean);
  if (parts.length === 2) return [parts[0], parts[1]];
  // a blank alone may also stand between thousands, or between degrees and minutes
  const [, first, second] = /^(.*[NS])\s+(.*[EWO])$/i.exec(text) ?? /^(\S*\d)\s+([-−]?\d\S*)$/.exec(text) ?? [];
  return first && (/[.,]\d|[NS]$/i.test(first) || /^[-−]?\d[\d'’]{3}/.test(second)) ? [first, second] : null;
}
