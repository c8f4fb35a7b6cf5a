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

/** The main process runs the service for the background process, and only starts it on first use. */
export interface OwnCloudServiceModule {
  /** Gives its address, which stays the same until the program ends. */
  start(): Promise<string>;
}
