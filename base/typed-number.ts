/// Numbers as people type them: with a comma or a point, and the minus of any keyboard.

export function typedNumber(text: string): number {
  const plain = text.trim().replace(/^[−–]/, '-').replace(',', '.');
  return plain ? Number(plain) : NaN;
}
