import { getKeywordHighlightColors, type KeywordGroup } from "#shared/terminal/keyword-highlight-colors.ts";
import { packColor } from "../emulator-internals.ts";

export interface SearchRule {
  regex: RegExp;
  /** In the emulator's packed form. */
  color: number;
}

const words = (...alternatives: string[]) => `\\b(?:${alternatives.join("|")})\\b`;

const byte = "(?:25[0-5]|2[0-4]\\d|1?\\d?\\d)";
const ipv4 = `(?<![\\d.])${byte}(?:\\.${byte}){3}(?![\\d.])`;
const mac = "(?<![\\da-f:])[\\da-f]{2}(?::[\\da-f]{2}){5}(?![\\da-f:])";
const ipv6 =
  "(?<![\\w:])(?:[\\da-f]{1,4}:){7}[\\da-f]{1,4}(?![\\w:])|(?<![\\w:])(?:[\\da-f]{1,4}:){1,6}(?::[\\da-f]{1,4}){1,6}(?![\\w:])";

const patterns: Record<KeywordGroup, string> = {
  Error: words(
    "errors?",
    "fail(?:ed|ure|ures|s)?",
    "fatal",
    "critical",
    "exception",
    "panic",
    "denied",
    "refused",
    "aborted",
    "segmentation fault",
  ),
  Warning: words("warn(?:ing|ings)?", "deprecated", "timed out", "timeout"),
  OK: words("ok", "success(?:ful|fully)?", "succeeded", "passed"),
  Info: words("info", "notice"),
  Debug: words("debug", "trace"),
  "IP address & MAC": `${ipv4}|${mac}|${ipv6}`,
};

/** A quick test of whether a line needs a closer look; most don't. */
export const anyKeyword = new RegExp(Object.values(patterns).join("|"), "i");

export function rulesForScheme(schemeName?: string): SearchRule[] {
  const colors = getKeywordHighlightColors(schemeName);
  return [...colors].map(([group, color]) => ({
    regex: new RegExp(patterns[group], "gi"),
    color: packColor(color),
  }));
}
