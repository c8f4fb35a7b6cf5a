import type { Refused } from "./refused.ts";
import { escapeHtml } from "./site-page.ts";

/** Markup that needs no escaping. */
export class Html {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

type Content = Html | string | number | false | undefined | Content[];

function toText(content: Content): string {
  if (content instanceof Html) return content.text;
  if (Array.isArray(content)) return content.map(toText).join("");
  if (content === false || content === undefined) return "";
  return escapeHtml(String(content));
}

/** Escapes whatever is put into the template, unless it was made this way itself. */
export function html(texts: TemplateStringsArray, ...contents: Content[]): Html {
  return new Html(texts.map((text, index) => text + toText(contents[index])).join(""));
}

/** What a refusal says, for the page that was refused. */
export const alertOf = ({ body }: Refused): Html =>
  html`<p role="alert">${String(Object.values(body).flat()[0])}</p>`;
