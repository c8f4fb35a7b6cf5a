/** The bundled font families, in display order. */
export const fontFamilies = [
  "Source Code Pro",
  "Source Code Pro Medium",
  "Fira Mono",
  "Fira Mono Medium",
  "Inconsolata-g",
  "Anonymous Pro",
  "Ubuntu Mono",
  "Droid Sans Mono",
  "Dejavu Sans Mono",
  "PT Mono",
  "Cascadia Code",
  "Fira Code",
  "JetBrains Mono",
  "Meslo",
] as const;
