/** The service's messages to its parent process. */
export type CloudServiceMessage = { address: string } | { mail: CloudMail } | { taken: number };

/** Goes to the service with an unread socket; the service confirms the number as `taken`. */
export interface HandedConnection {
  connection: number;
}

export interface CloudMail {
  to: string;
  subject: string;
  text: string;
  /** The page that the mail links to. */
  link?: string;
  /** The code that it asks to enter. */
  code?: string;
}

/** The service finds the program's key under this name, in its environment. */
export const PROGRAM_KEY_VARIABLE = "VELLMAR_PROGRAM_KEY";
/** The header that carries the key in the program's requests, which tells them from those of other users. */
export const PROGRAM_KEY_HEADER = "x-vellmar-program-key";

export interface OwnCloudServiceAccess {
  address: string;
  key: string;
}

/** The main process runs the service for the background process, and only starts it on first use. */
export interface OwnCloudServiceModule {
  /** Both stay the same until the program ends. */
  start(): Promise<OwnCloudServiceAccess>;
}
