/// The form in which English texts stand beside the feature that says them, in `NAME.texts.ts`:
///
///   export default texts({ 'query.title': 'Find by rules', 'query.found': { one: '{n} element', other: '{n} elements' } });
///
/// The build gathers these files into the page's catalogue.

/// A text with {placeholders}, or its plural forms: by category ("one", "other") or exact count ("=0").
export type Text = string | Record<string, string>;

export type Texts = Record<string, Text>;

/// Looks a text up by its key and fills in the values. A key without a text comes back as it is.
export type Translate = (key: string, values?: Record<string, unknown>) => string;

export function texts<T extends Texts>(record: T): T {
  return record;
}
