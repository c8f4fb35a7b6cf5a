/** Starts the processes of one kind and hands them out. */
export interface ProcessAllocator {
  /** Resolves to the IPC id of a process that is ready for connections. */
  allocate(): Promise<string>;
  closeAllServiceProcesses(): Promise<void>;
}
