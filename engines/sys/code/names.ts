/// Names that go into C text, makefiles and file names.

/// Words that C and its headers keep for themselves, up to C23.
const TAKEN = new Set(
  `alignas alignof asm auto bool break case char const constexpr continue default do double else enum extern false float for fortran goto if inline int
  long nullptr register restrict return short signed sizeof static static_assert struct switch thread_local true typedef typeof typeof_unqual union
  unsigned void volatile while errno stdin stdout stderr linux unix`.split(/\s+/),
);

/// Whether a text is a C identifier that is free to use. Reserved ones begin with "_" and a capital or a second "_";
/// names all in capitals may be macros of a header.
export function isCName(name: unknown): name is string {
  return typeof name === 'string' && /^[A-Za-z_]\w{0,62}$/.test(name) && !/^_[A-Z_]/.test(name) && !TAKEN.has(name) && !MACROS.has(name);
}

const MACROS = new Set('NULL EOF NAN INFINITY HUGE_VAL HUGE_VALF HUGE_VALL I M_E M_PI BUFSIZ RAND_MAX'.split(' '));

/// Whether generated code may bear the name: its files stand beside those of the software-in-the-loop folder.
export const isCodeName = (name: unknown): name is string => isCName(name) && name.toLowerCase() !== 'sil_main';
