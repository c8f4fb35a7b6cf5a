/** How long an answered question stays visible before the next one replaces it. */
export const STEP_DELAY_MS = 500;
/** How long a connected hop of a host chain stays visible before the next one is shown. */
export const HOST_CHAIN_DELAY_MS = 500;
/** How long a startup snippet may run before its terminal counts as restored. */
export const POST_SNIPPET_DELAY_MS = 500;
/** New output of a hidden terminal is reported at most this often. */
export const OUTPUT_NOTICE_INTERVAL_MS = 500;
/** A connection flow that is narrower than this hides its optional parts. */
export const COMPACT_FLOW_WIDTH = 350;
/** A server prompt that is longer than this is shown above its field instead of inside it. */
export const LONG_PROMPT_LENGTH = 60;

/** The first one is the default. */
export const supportedCharsets = [
  "UTF-8",
  "ISO-8859-1",
  "ISO-8859-2",
  "ISO-8859-3",
  "ISO-8859-4",
  "ISO-8859-5",
  "ISO-8859-6",
  "ISO-8859-7",
  "ISO-8859-8",
  "ISO-8859-9",
  "ISO-8859-10",
  "ISO-8859-11",
  "ISO-8859-13",
  "ISO-8859-14",
  "ISO-8859-15",
  "ISO-8859-16",
  "Windows-1250",
  "Windows-1251",
  "Windows-1252",
  "Windows-1253",
  "Windows-1254",
  "Windows-1255",
  "Windows-1256",
  "Windows-1257",
  "Windows-1258",
  "KOI8-R",
  "KOI8-U",
  "CP437",
  "CP850",
  "CP866",
  "GBK",
  "GB18030",
  "Big5",
  "Shift_JIS",
  "EUC-JP",
  "EUC-KR",
  "TIS-620",
] as const;
