/*
 * Builds the pages that a user sees during a sign-on: the company form, the way back into the
 * program, and a failure. On the form, a script moves the request id and email from the address's
 * fragment into the fields and submits them if there is an email. It clears the fragment first, so
 * that the page answering the form does not submit again.
 */
import { escapeHtml, type SitePage } from "../web/site-page.ts";

/** The program puts what it knows into the fragment, which a browser never sends. */
const takeFragment = `
const known = new URLSearchParams(location.hash.slice(1)), form = document.forms[0];
if (known.has("request")) {
  history.replaceState(null, "", location.pathname);
  form.request.value = known.get("request");
  form.email.value = known.get("email") ?? "";
  if (form.email.value) form.submit();
}`;

/**
 * `problem` goes into the page unescaped, so pass fixed texts only; the email and request are
 * escaped here.
 */
export const enterprisePage = (
  { email, request }: { email: string; request: string },
  problem?: string,
): SitePage => ({
  title: "Sign in with your company",
  content: `<p${problem ? ' role="alert"' : ""}>${problem ?? "Enter your work email."}</p>
<form method="post"><input type="hidden" name="request" value="${escapeHtml(request)}">
<input name="email" type="email" aria-label="Email" placeholder="Email" value="${escapeHtml(email)}" required autofocus>
<button>Continue</button></form>`,
  script: takeFragment,
  leadsElsewhere: true,
});

/**
 * The script follows the first link of the page by itself; the visible link remains for a browser
 * that wants a click first.
 */
export const returnPage = (link: string): SitePage => ({
  title: "Continue in Vellmar",
  content: `<p>You can close this page afterwards.</p><p><a href="${escapeHtml(link)}">Open Vellmar</a></p>`,
  script: "location.href = document.links[0].href",
});

export const failurePage = (reason: string): SitePage => ({
  title: "The sign-in has not worked",
  content: `<p role="alert">${escapeHtml(reason)}</p><p>Close this page to go back to Vellmar.</p>`,
});
