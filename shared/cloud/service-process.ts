/** What the service tells the process that has started it. */
export type CloudServiceMessage = { address: string } | { mail: CloudMail } | { taken: number };

/** Goes to the service with an unread socket; the service confirms the number as `taken`. */
export interface HandedConnection {
  connection: number;
}

export interface CloudMail {
  to: string;
  subject: string;
  text: string;
  /** The page that it asks to open. */
  link?: string;
}

/** What main does for the background process: it runs the service, and only once somebody needs it. */
export interface OwnCloudServiceModule {
  /** Gives its address, which stays the same until the program ends. */
  start(): Promise<string>;
}
