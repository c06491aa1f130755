/// The page's indexed object database with promises. A failure carries the code "storage".

export const storageError = (message?: string): Error & { code: string } =>
  Object.assign(new Error(message || 'Local storage failed.'), { code: 'storage' });

/// Opens a database of version 1 and makes its stores the first time. The caller closes it.
export function openDatabase(name: string, stores: string[]): Promise<IDBDatabase> {
  const refused = () => storageError('This browser did not allow local storage.');
  return new Promise((done, fail) => {
    try {
      const request = indexedDB.open(name, 1);
      request.onupgradeneeded = () => {
        for (const store of stores) request.result.createObjectStore(store);
      };
      request.onsuccess = () => done(request.result);
      request.onerror = () => fail(refused());
    } catch {
      fail(refused());
    }
  });
}

/// Runs requests on one store in one transaction. `work` may give a request, whose result comes back
/// when the transaction is complete.
export function transact<T>(
  database: IDBDatabase,
  store: string,
  mode: IDBTransactionMode,
  work: (store: IDBObjectStore) => IDBRequest<T> | void,
): Promise<T | undefined> {
  return new Promise((done, fail) => {
    const transaction = database.transaction(store, mode);
    const request = work(transaction.objectStore(store));
    transaction.oncomplete = () => done(request?.result);
    transaction.onerror = transaction.onabort = () => fail(storageError(transaction.error?.message));
  });
}
