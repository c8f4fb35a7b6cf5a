/** Undoes what whoever handed it out has started, opened or subscribed. Calling it again does nothing. */
export type Dispose = () => void;
