/** What the service tells the process that has started it. */
export type CloudServiceMessage = { address: string } | { mail: CloudMail };

export interface CloudMail {
  to: string;
  subject: string;
  text: string;
  /** The page that it asks to open. */
  link?: string;
}

/** What main does for the background process: it runs the service, and only once somebody needs it. */
export interface OwnCloudServiceModule {
  /** Gives its address. At `deadAddress` nobody has listened any more: a service that is about to end is awaited. */
  start(deadAddress?: string): Promise<string>;
}
