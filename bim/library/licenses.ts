/// Short names of licences as people know them: "cc-by-4.0" is CC BY 4.0.
export function licenseLabel(license: unknown): string {
  const text = typeof license === 'string' ? license.trim() : '';
  const commons = /^cc-?(by(?:-(?:sa|nc|nd))*)-?(\d\.\d)?$/i.exec(text);
  if (/^cc-?0/i.test(text)) return 'CC0';
  return commons ? `CC ${commons[1].toUpperCase()}${commons[2] ? ` ${commons[2]}` : ''}` : text;
}
