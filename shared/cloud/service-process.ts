/** What the service tells the process that has started it. */
export type CloudServiceMessage = { address: string } | { mail: CloudMail };

export interface CloudMail {
  to: string;
  subject: string;
  text: string;
  /** The page that it asks to open. */
  link?: string;
}
