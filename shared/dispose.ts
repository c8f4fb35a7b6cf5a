/** Undoes whatever was started, opened or subscribed. Calling it again does nothing. */
export type Dispose = () => void;
