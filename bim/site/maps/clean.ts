/// Text from outside, made safe to show in one line: control characters and those that turn the direction of writing
/// become blanks.
export const clean = (text: unknown, longest: number): string =>
  typeof text === 'string' ? text.replace(/[\s\p{Cc}\p{Cf}]+/gu, ' ').trim().slice(0, longest).trim() : '';
