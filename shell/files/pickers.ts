/// File pickers, drops and launches with handles, as some browsers offer them and the common type
/// library does not know them yet. Types only; every use asks first whether they are there.

export interface PickerType {
  description: string;
  accept: Record<string, string[]>; // media type to endings
}

export interface PickerOptions {
  id?: string;
  types?: PickerType[];
  multiple?: boolean;
  suggestedName?: string;
  mode?: 'read' | 'readwrite';
}

interface Permission {
  mode: 'read' | 'readwrite';
}

declare global {
  interface Window {
    showOpenFilePicker?(options?: PickerOptions): Promise<FileSystemFileHandle[]>;
    showSaveFilePicker?(options?: PickerOptions): Promise<FileSystemFileHandle>;
    showDirectoryPicker?(options?: PickerOptions): Promise<FileSystemDirectoryHandle>;
    launchQueue?: { setConsumer(consumer: (launch: { files?: FileSystemFileHandle[] }) => void): void };
  }
  interface FileSystemHandle {
    queryPermission?(permission: Permission): Promise<PermissionState>;
    requestPermission?(permission: Permission): Promise<PermissionState>;
  }
  interface DataTransferItem {
    getAsFileSystemHandle?(): Promise<FileSystemHandle | null>;
  }
}
