/** A short, program-wide question or notice. */
export interface MessageBox {
  type: "info" | "warning";
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** The index of the button that Enter presses. */
  defaultId?: number;
  /** The index that is returned when the box is closed without an answer. */
  cancelId?: number;
  /** A button that also puts this text on the clipboard. */
  copy?: { buttonId: number; text: string };
}

export interface MessageBoxPlace {
  /** The parent window; without one the box gets its own window. */
  windowId?: number;
  /** Aborting closes the box. */
  signal?: AbortSignal;
}

/** Resolves to the index of the pressed button. */
export type ShowMessageBox = (box: MessageBox, place?: MessageBoxPlace) => Promise<number>;
