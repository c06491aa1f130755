import { t } from '../../../shell/texts/i18n';

/// A paper as people call it: "A3", "Tabloid".
export const paperName = (key: string): string => (/^a\d$/.test(key) ? key.toUpperCase() : t(`new.paper.${key}`));
