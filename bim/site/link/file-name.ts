/// How files of site link packages are called.

export const FILE_ENDING = '.wjsitelink.json';
export const isSiteLinkFile = ({ name }: { name: string }): boolean => name.toLowerCase().endsWith(FILE_ENDING);
