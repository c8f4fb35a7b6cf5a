/** Starts the processes of one kind and hands them out. */
export interface ProcessAllocator {
  /** Gives the IPC id of a process that can be connected to. */
  allocate(): Promise<string>;
  closeAllServiceProcesses(): Promise<void>;
}
