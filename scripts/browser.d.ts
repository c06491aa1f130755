/**
 * Types for browser.js: both give an executable's path, or null when none is found.
 */
export function findBrowser(): string | null;
export function findTestBrowser(): string | null;
