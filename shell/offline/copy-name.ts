/// The response cache with the application's own files. The page fills it, its service worker reads it.
export const COPY = 'wj-offline:v1';
