/** The groups of keywords that the terminal highlights in output. */
const keywordGroups = ["Error", "Warning", "OK", "Info", "Debug", "IP address & MAC"] as const;

export type KeywordGroup = (typeof keywordGroups)[number];
type Palette = readonly [string, string, string, string, string, string];

const darkPalette: Palette = ["#F25E61", "#FFCB00", "#81D254", "#2091F6", "#8686FF", "#D2549A"];
const lightPalette: Palette = ["#FF000F", "#E36D00", "#009618", "#0029FF", "#9E00E9", "#EE0064"];
const paleOnRedAndGreen: Palette = ["#FF9698", "#FFB55B", "#9FFFCE", "#56C2FF", "#B4B4FF", "#FF9FD4"];

/** Schemes on which the usual colours are hard to read. */
const palettes: Record<string, Palette> = {
  "vellmar light": lightPalette,
  basic: lightPalette,
  "man page": lightPalette,
  novel: lightPalette,
  "solarized light": lightPalette,
  "nord light": lightPalette,
  grass: paleOnRedAndGreen,
  "red sands": paleOnRedAndGreen,
  ocean: ["#FF7679", "#F2FF5B", "#6CFFB3", "#7AF7FF", "#CBA1FF", "#FF82EB"],
  "silver aerogel": ["#B20004", "#FFC700", "#39FF27", "#0000FF", "#8000FF", "#BC0093"],
};

/** The colour of each keyword group for a scheme, in display order. */
export function getKeywordHighlightColors(schemeName?: string | null): Map<KeywordGroup, string> {
  const palette = palettes[schemeName?.toLowerCase() ?? ""] ?? darkPalette;
  return new Map(keywordGroups.map((group, index) => [group, palette[index]!]));
}
