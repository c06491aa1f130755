/**
 * Holds the greeting in a second module, so the package needs an import.
 */
export const hello = 'Hello';
