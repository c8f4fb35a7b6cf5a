/** A short question or notice of the program as a whole. */
export interface MessageBox {
  type: "info" | "warning";
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** The button that Enter presses, by its place. */
  defaultId?: number;
  /** What closing the box without an answer gives. */
  cancelId?: number;
}

export interface MessageBoxPlace {
  /** The window over which it stands; without one the box is a window of its own. */
  windowId?: number;
  /** Takes the box away again. */
  signal?: AbortSignal;
}

/** Gives the place of the button that was pressed. */
export type ShowMessageBox = (box: MessageBox, place?: MessageBoxPlace) => Promise<number>;
