import { endpoints } from "./endpoints.ts";

const ofProduct = (path: string, title: string) => ({ site: endpoints.productSite, path, title });

/** The vendor's web pages that the program links to, by name. */
const fixedPages = {
  Home: ofProduct("", "Learn More"),
  Support: ofProduct("support", "Support"),
  SupportForm: ofProduct("support/request", "Contact Support"),
  OtherTypeSupportForm: ofProduct("support/request/other", "Contact Support"),
  Documentation: ofProduct("documentation", "Documentation"),
  ConnectionTroubleshooting: ofProduct("documentation/connection-issues", "Connection Troubleshooting"),
  HostChaining: ofProduct("documentation/host-chaining", "Host Chaining"),
  Synchronization: ofProduct("documentation/synchronization", "Synchronization"),
  KeyExport: ofProduct("documentation/key-export", "Key Export"),
  MultiKeyMigration: ofProduct("documentation/multikey-migration", "Migration Guide"),
  NewEncryption: ofProduct("documentation/encryption", "Encryption"),
  BreachCheck: ofProduct("documentation/breach-check", "Breach Check"),
  Authy: ofProduct("documentation/authy", "Authy"),
  Changelog: ofProduct("changelog", "Changelog"),
  Review: ofProduct("review", "Leave a Review"),
  Beta: ofProduct("beta", "Beta"),
  SuggestNewTheme: ofProduct("suggest-theme", "Suggest a Theme"),
  ImportIdeas: ofProduct("suggest-import", "Suggest an Import"),
  TermsOfUse: ofProduct("terms", "Terms of Service"),
  PrivacyPolicy: ofProduct("privacy", "Privacy Policy"),
  MobileApp: ofProduct("mobile", "Mobile App"),
  AppStore: ofProduct("mobile/ios", "App Store"),
  GoogleStore: ofProduct("mobile/android", "Google Play"),
};

export type FixedPage = keyof typeof fixedPages;

export const isFixedPage = (name: string): name is FixedPage => Object.hasOwn(fixedPages, name);

/** For the main process, which alone knows the addresses of this installation. `url` is empty without the site. */
export function linkToFixedPage(page: FixedPage): { title: string; url: string } {
  const { site, path, title } = fixedPages[page];
  return { title, url: site && `${site}/${path}` };
}
