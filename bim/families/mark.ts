/// By which a group of the file is known as a family, before anything of families is loaded.
export const FAMILY_OBJECT_TYPE = 'Orvane family';
