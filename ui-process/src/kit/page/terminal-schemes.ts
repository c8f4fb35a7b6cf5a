/** A dark and a light terminal, for what takes its colours from one. */
export const terminalSchemes = [
  {
    name: "Dark terminal",
    backgroundColor: "#141729",
    foregroundColor: "#21b568",
    cursorColor: "#21b568",
    selectionColor: "#21b56840",
    app: { terminalUIColor: "#8d91a5" },
    colorPaletteOverrides: [
      "#343851",
      "#f24e50",
      "#008463",
      "#eca855",
      "#08639f",
      "#c13282",
      "#2091f6",
      "#e2e3e8",
    ],
  },
  {
    name: "Light terminal",
    backgroundColor: "#d5dde0",
    foregroundColor: "#004878",
    cursorColor: "#004878",
    selectionColor: "#00487840",
    app: { terminalUIColor: "#4a6572" },
    colorPaletteOverrides: [
      "#282a2e",
      "#f24e50",
      "#198c51",
      "#f8aa4b",
      "#004878",
      "#8f3c91",
      "#2091f6",
      "#eeeeee",
    ],
  },
];
