/*
 * Gives views one function without arguments for each fixed web page. A call passes just the
 * page's name through the bridge to the windows module, so no address is needed here. The
 * functions share one module object and differ only in the name they hold.
 */
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import type { FixedPage } from "#shared/fixed-pages.ts";

/**
 * Runs when this module is first imported, not at a click, and every function below uses the
 * result.
 */
const windows = loadFromBridge(WINDOWS_MODULE);

// Creates the function that opens one of the vendor's web pages.
const openerOf = (page: FixedPage) => (): void => void windows.openFixedPage(page);

/**
 * Usable directly as a click handler: it ignores the event and returns nothing, so callers cannot
 * wait for the page to open.
 */
export const redirectToSupportPage = openerOf("Support");
export const redirectToSupportFormPage = openerOf("SupportForm");
export const redirectToOtherTypeSupportFormPage = openerOf("OtherTypeSupportForm");
export const redirectToDocumentation = openerOf("Documentation");
export const redirectToConnectionTroubleshootingPage = openerOf("ConnectionTroubleshooting");
export const redirectToHostChainingDoc = openerOf("HostChaining");
export const redirectToKeyExportDoc = openerOf("KeyExport");
export const redirectToSynchronization = openerOf("Synchronization");
export const redirectToNewEncryptionDoc = openerOf("NewEncryption");
export const redirectToAuthy = openerOf("Authy");
export const redirectToChangelog = openerOf("Changelog");
export const redirectToBeta = openerOf("Beta");
export const redirectToSuggestNewTheme = openerOf("SuggestNewTheme");
export const redirectToImportIdeas = openerOf("ImportIdeas");
export const redirectToTermsOfUse = openerOf("TermsOfUse");
export const redirectToPrivacyPolicy = openerOf("PrivacyPolicy");
export const redirectToAppStore = openerOf("AppStore");
export const redirectToGoogleStore = openerOf("GoogleStore");
export const redirectToBreachCheckDoc = openerOf("BreachCheck");
export const redirectToReview = openerOf("Review");
