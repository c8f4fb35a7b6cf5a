/** A terminal's colours. Hosts, groups and settings name a scheme by its key: the name in lower case. */
export interface ColorSchemeRecord {
  /**
   * The name people see, with its capitals and accents. Its lower-case form is the key, so "Rosé
   * Pine" is stored and looked up as "rosé pine". Keys must differ, because the lookup map is
   * built from them and a later scheme with the same key would replace an earlier one. Renaming a
   * scheme changes its key too: a stored old key is then unknown, and the lookup goes on to its
   * fallback and at last to the default scheme. No scheme can be called "Auto", since that key
   * means following the window's theme.
   */
  readonly name: string;
  /** Black, red, green, yellow, blue, magenta, cyan, white, then the same eight bright. */
  readonly colorPaletteOverrides: readonly string[];
  /**
   * A "#" and six hexadecimal digits, without transparency; the test of the table accepts no other
   * form. It is the first colour of the surface string. Together with the foreground it must reach
   * a contrast of at least 4, or the same test fails with the scheme's name. The palette may
   * contain the same colour: Flexoki Dark has #100f0f both here and as black, and Solarized Dark
   * has #002b36 both here and as bright black, so text in that palette colour does not stand out
   * from the background.
   */
  readonly backgroundColor: string;
  /**
   * Six hexadecimal digits, as for the background, but no test measures its contrast, so a new
   * value has to be judged by eye. Often the selection is this colour with 80 added, as in
   * Dracula, where #f8f8f2 becomes #f8f8f280. That is a habit of the table and not a rule:
   * Movember, Grass, Novel and Red Sands select in a colour of their own. The selection is
   * therefore written out for each scheme and cannot be derived from the cursor.
   */
  readonly cursorColor: string;
  /**
   * The colour of text that asks for no palette colour. It is the second colour of the surface
   * string, although it stands after the cursor here. Its contrast with the background must be at
   * least 4, and some schemes have little to spare: Solarized Light puts #657b83 on #fdf6e3, with
   * luminances of about 0.186 and 0.923, which gives 0.973 / 0.236, or about 4.1. Making such a
   * text slightly paler, or its background slightly darker, can fail the test.
   */
  readonly foregroundColor: string;
  /** Half transparent. */
  readonly selectionColor: string;
  /** For parts of the interface that are drawn on the terminal. */
  readonly app: { readonly terminalUIColor: string };
}

/** In the order in which people see them. Schemes without a source are our own. */
export const builtInColorSchemes: readonly ColorSchemeRecord[] = [
  scheme("Vellmar Dark", {
    surface: "#141729 #21b568 #21b568 #21b56880 #8D91A5",
    normal: "#343851 #f24e50 #008463 #eca855 #08639f #c13282 #2091f6 #e2e3e8",
    bright: "#8d91a5 #ff7375 #3ed7be #fdc47d #6ba0c3 #ff7dc5 #44a7ff #ffffff",
  }),
  scheme("Vellmar Light", {
    surface: "#d5dde0 #32364a #32364a #32364a80 #6C797E",
    normal: "#141729 #f24e50 #198c51 #ab6918 #004878 #8f3c91 #2091f6 #eeeeee",
    bright: "#3e4257 #ff7375 #21b568 #fdc47d #1d6da2 #ff7dc5 #44a7ff #ffffff",
  }),
  // Flexoki, MIT.
  scheme("Flexoki Dark", {
    surface: "#100f0f #cecdc3 #cecdc3 #cecdc380 #6f6e69",
    normal: "#100f0f #d14d41 #879a39 #d0a215 #4385be #ce5d97 #3aa99f #878580",
    bright: "#575653 #af3029 #66800b #ad8301 #205ea6 #a02f6f #24837b #cecdc3",
  }),
  // Flexoki, MIT.
  scheme("Flexoki Light", {
    surface: "#fffcf0 #100f0f #100f0f #100f0f80 #888680",
    normal: "#100f0f #af3029 #66800b #ad8301 #205ea6 #a02f6f #24837b #6f6e69",
    bright: "#b7b5ac #d14d41 #879a39 #d0a215 #4385be #ce5d97 #3aa99f #cecdc3",
  }),
  // Kanagawa, MIT.
  scheme("Kanagawa Wave", {
    surface: "#1f1f28 #dcd7ba #c8c093 #c8c09380 #7e7b71",
    normal: "#16161d #c34043 #76946a #c0a36e #7e9cd8 #957fb8 #6a9589 #c8c093",
    bright: "#727169 #e82424 #98bb6c #e6c384 #7fb4ca #938aa9 #7aa89f #dcd7ba",
  }),
  // Kanagawa, MIT.
  scheme("Kanagawa Dragon", {
    surface: "#181616 #c5c9c5 #c8c093 #c8c09380 #6e706e",
    normal: "#0d0c0c #c4746e #8a9a7b #c4b28a #8ba4b0 #a292a3 #8ea4a2 #c8c093",
    bright: "#a6a69c #e46876 #87a987 #e6c384 #7fb4ca #938aa9 #7aa89f #c5c9c5",
  }),
  // Kanagawa, MIT.
  scheme("Kanagawa Lotus", {
    surface: "#f2ecbc #545464 #43436c #43436c80 #7c7a7a",
    normal: "#1f1f28 #c84053 #6f894e #77713f #4d699b #b35b79 #597b75 #545464",
    bright: "#8a8980 #d7474b #6e915f #836f4a #6693bf #624c83 #5e857a #43436c",
  }),
  scheme("Hacker Blue", {
    surface: "#030b16 #4ab8ff #8fd4ff #8fd4ff80 #2e73a2",
    normal: "#102a40 #d6857f #46b3a6 #46aec5 #6da3da #9d94d9 #4aadc9 #5cbfff",
    bright: "#27628a #feaba4 #6adacd #69d6ef #96c9ff #c3bafe #6dd4f3 #ffffff",
  }),
  scheme("Hacker Green", {
    surface: "#030d07 #38e87a #8effb4 #8effb480 #1e7a40",
    normal: "#0d341c #e6857e #69ba7c #9eaf52 #26bdae #4dbc92 #3fbd9c #4cea87",
    bright: "#1e7a40 #febfb9 #92e8a5 #c9dc7a #5aecdc #77ebbc #6cecc8 #ffffff",
  }),
  scheme("Hacker Red", {
    surface: "#140405 #ff5d5d #ff9a94 #ff9a9480 #b84243",
    normal: "#3e1415 #dd766f #cb882e #d2833b #c579be #d6749c #db7a58 #ff6d6d",
    bright: "#8a3031 #fea199 #f5ad51 #fda75c #ef9ce7 #fe9ac2 #ffa383 #ffffff",
  }),
  // Everforest, MIT.
  scheme("Everforest Dark", {
    surface: "#2d353b #d3c6aa #d3c6aa #d3c6aa80 #918c7e",
    normal: "#343f44 #e67e80 #a7c080 #dbbc7f #7fbbb3 #d699b6 #83c092 #d3c6aa",
    bright: "#859289 #e67e80 #a7c080 #dbbc7f #7fbbb3 #d699b6 #83c092 #d3c6aa",
  }),
  // Everforest, MIT.
  scheme("Everforest Light", {
    surface: "#fdf6e3 #5c6a72 #5c6a72 #5c6a7280 #747f83",
    normal: "#5c6a72 #f85552 #8da101 #dfa000 #3a94c5 #df69ba #35a77c #939f91",
    bright: "#5c6a72 #f85552 #8da101 #dfa000 #3a94c5 #df69ba #35a77c #f4f0d9",
  }),
  // Night Owl, MIT.
  scheme("Night Owl", {
    surface: "#011627 #d6deeb #80a4c2 #80a4c280 #6c7a89",
    normal: "#011627 #ef5350 #22da6e #c5e478 #82aaff #c792ea #21c7a8 #ffffff",
    bright: "#575656 #ef5350 #22da6e #ffeb95 #82aaff #c792ea #7fdbca #ffffff",
  }),
  // Night Owl, MIT.
  scheme("Light Owl", {
    surface: "#f6f6f6 #403f53 #90a7b2 #90a7b280 #807f8c",
    normal: "#403f53 #de3d3b #08916a #e0af02 #288ed7 #d6438a #2aa298 #93a1a1",
    bright: "#403f53 #de3d3b #08916a #daaa01 #288ed7 #d6438a #2aa298 #93a1a1",
  }),
  // Aura, MIT.
  scheme("Aura", {
    surface: "#15141b #edecee #a277ff #a277ff80 #818084",
    normal: "#110f18 #ff6767 #61ffca #ffca85 #a277ff #a277ff #61ffca #edecee",
    bright: "#4d4d4d #ff6767 #61ffca #ffca85 #a277ff #a277ff #61ffca #edecee",
  }),
  // Rosé Pine, MIT.
  scheme("Rosé Pine", {
    surface: "#191724 #e0def4 #908caa #908caa80 #7c7a8c",
    normal: "#26233a #eb6f92 #31748f #f6c177 #9ccfd8 #c4a7e7 #ebbcba #e0def4",
    bright: "#908caa #eb6f92 #31748f #f6c177 #9ccfd8 #c4a7e7 #ebbcba #e0def4",
  }),
  // Rosé Pine, MIT.
  scheme("Rosé Pine Moon", {
    surface: "#232136 #e0def4 #908caa #908caa80 #828095",
    normal: "#393552 #eb6f92 #3e8fb0 #f6c177 #9ccfd8 #c4a7e7 #ea9a97 #e0def4",
    bright: "#908caa #eb6f92 #3e8fb0 #f6c177 #9ccfd8 #c4a7e7 #ea9a97 #e0def4",
  }),
  // Rosé Pine, MIT.
  scheme("Rosé Pine Dawn", {
    surface: "#faf4ed #575279 #797593 #79759380 #807b96",
    normal: "#f2e9e1 #b4637a #286983 #ea9d34 #56949f #907aa9 #d7827e #575279",
    bright: "#797593 #b4637a #286983 #ea9d34 #56949f #907aa9 #d7827e #575279",
  }),
  // Cobalt2, MIT.
  scheme("Cobalt2", {
    surface: "#132738 #ffffff #f0cc09 #f0cc0980 #89939c",
    normal: "#000000 #ff0000 #38de21 #ffe50a #1460d2 #ff005d #00bbbb #bbbbbb",
    bright: "#555555 #f40e17 #3bd01d #edc809 #5555ff #ff55ff #6ae3fa #ffffff",
  }),
  // the colours of GitHub's editor themes, MIT.
  scheme("Octocat Dark", {
    surface: "#0d1117 #e6edf3 #2f81f7 #2f81f780 #7a7f85",
    normal: "#484f58 #ff7b72 #3fb950 #d29922 #58a6ff #bc8cff #39c5cf #b1bac4",
    bright: "#6e7681 #ffa198 #56d364 #e3b341 #79c0ff #d2a8ff #56d4dd #ffffff",
  }),
  // the colours of GitHub's editor themes, MIT.
  scheme("Octocat Light", {
    surface: "#ffffff #1f2328 #0969da #0969da80 #848689",
    normal: "#24292f #cf222e #116329 #4d2d00 #0969da #8250df #1b7c83 #6e7781",
    bright: "#57606a #a40e26 #1a7f37 #633c01 #218bff #a475f9 #3192aa #8c959f",
  }),
  // Ayu, MIT.
  scheme("Ayu Dark", {
    surface: "#0d1017 #bfbdb6 #e6b450 #e6b45080 #6f6f6e",
    normal: "#1b1f29 #f06b73 #70bf56 #fdb04c #4fbfff #d0a1ff #93e2c8 #c7c7c7",
    bright: "#686868 #f07178 #aad94c #ffb454 #59c2ff #d2a6ff #95e6cb #ffffff",
  }),
  // Ayu, MIT.
  scheme("Ayu Light", {
    surface: "#f8f9fa #5c6166 #f29718 #f2971880 #7b7f84",
    normal: "#000000 #f06b6c #6cbf43 #e7a100 #21a1e2 #a176cb #4abc96 #c7c7c7",
    bright: "#686868 #f07171 #86b300 #eba400 #22a4e6 #a37acc #4cbf99 #d1d1d1",
  }),
  scheme("Cyberpunk", {
    surface: "#150c33 #e9e2ff #fdf148 #fdf14880 #7f7799",
    normal: "#3b3358 #ff6c8b #00c471 #b3a904 #829eff #f959df #08bcbc #ebe5ff",
    bright: "#7f7799 #ffb2bd #0ef08c #ddd002 #b6c9fe #ffaaec #10e7e7 #ffffff",
  }),
  scheme("Cyberpunk Scarlet", {
    surface: "#1c0712 #ffd6de #ff2e5b #ff2e5b80 #8e6e78",
    normal: "#452c37 #fe6077 #08ba87 #cd9205 #9f89fe #f35cbc #0db3c1 #ffdae1",
    bright: "#8e6e78 #fea9af #00e6a8 #fcb60a #c3baff #fea2d7 #11ddef #ffffff",
  }),
  scheme("Romania Night", {
    surface: "#0b1740 #fbdc74 #ef4a58 #ef4a5880 #837a5a",
    normal: "#363a49 #f47b74 #61bd67 #c89f07 #72a3fe #e17cc2 #04bbc3 #fbe082",
    bright: "#837a5a #ffb5ae #84e588 #f2c535 #afcbfe #ffabe3 #10e6ef #ffffff",
  }),
  scheme("Romania Day", {
    surface: "#fff7db #1c2f72 #c8182f #c8182f80 #777f9c",
    normal: "#273977 #b02a2d #03791f #865900 #285cc2 #9e3081 #057176 #e4dfce",
    bright: "#6b7597 #d64846 #1b9a31 #ac7300 #417ae9 #c24ca1 #0a9298 #ffffff",
  }),
  scheme("Aubergine", {
    surface: "#2b0d2a #f0e4ef #c79ade #c79ade80 #8e798c",
    normal: "#4e344d #ee857e #70bd73 #c7a336 #90a0f9 #d18ad5 #01bfc6 #f2e7f1",
    bright: "#8e798c #feb5ae #8fe292 #edc656 #bbc7fe #f7abfb #2be5ed #ffffff",
  }),
  scheme("Peach Fresh", {
    surface: "#ffebdf #5a2f2b #d9482b #d9482b80 #94716a",
    normal: "#623834 #b2403d #00823a #955e02 #226bc0 #a24287 #017b80 #ebd4c9",
    bright: "#94716a #d85c57 #29a352 #bc7804 #3e8ae6 #c55ea7 #0b9ca2 #ffffff",
  }),
  scheme("1984 Dark", {
    surface: "#12143a #e7e6ff #ff58ab #ff58ab80 #7c7d9c",
    normal: "#383a5d #fe799d #0dc992 #cfa508 #82a8fe #f776c4 #11c2ca #e9e8ff",
    bright: "#7c7d9c #ffbcca #12f5b3 #fdca06 #bcd1fe #ffb8df #0fedf6 #ffffff",
  }),
  scheme("1984 Light", {
    surface: "#e8e7f5 #2c2b5e #d42a80 #d42a8080 #77769a",
    normal: "#353466 #b11f4b #04764c #865900 #2f58c8 #a4277a #057176 #d1d0e3",
    bright: "#6e6d93 #d83f66 #049863 #ab7306 #4777ef #c9459a #079298 #ffffff",
  }),
  scheme("Winter Night", {
    surface: "#0e1c2b #dbeaf6 #86ccf9 #86ccf980 #748390",
    normal: "#334150 #ea9891 #69c6a7 #caae63 #85b4f0 #dc98c5 #5bc1d9 #dfecf7",
    bright: "#748390 #ffc3be #89ebca #efd281 #b9d7fe #ffbde8 #7de6ff #ffffff",
  }),
  scheme("Winter Day", {
    surface: "#f1f7fb #203b53 #2f86c1 #2f86c180 #697d8e",
    normal: "#2a445b #9c433f #04755b #865900 #2e64a6 #8f4478 #016f82 #d8e0e7",
    bright: "#697d8e #c05f59 #049675 #ab7302 #4882ca #b16098 #0090a8 #ffffff",
  }),
  // Tokyo Night, MIT.
  scheme("Tokyo Night", {
    surface: "#1a1b26 #a9b1d6 #c0caf5 #c0caf580 #707590",
    normal: "#363b54 #f7768e #73daca #e0af68 #7aa2f7 #bb9af7 #7dcfff #787c99",
    bright: "#363b54 #f7768e #73daca #e0af68 #7aa2f7 #bb9af7 #7dcfff #acb0d0",
  }),
  // the light theme of Tokyo Night, MIT.
  scheme("Tokyo Day", {
    surface: "#d5d6db #343b58 #707280 #70728080 #646a7f",
    normal: "#0f0f14 #8c4351 #485e30 #8f5e15 #34548a #5a4a78 #0f4b6e #828594",
    bright: "#9699a3 #8c4351 #485e30 #8f5e15 #34548a #5a4a78 #0f4b6e #343b58",
  }),
  // Catppuccin, MIT.
  scheme("Catppuccin Latte", {
    surface: "#eff1f5 #4c4f69 #dc8a78 #dc8a7880 #75788c",
    normal: "#5c5f77 #d20f39 #40a02b #df8e1d #1e66f5 #ea76cb #179299 #acb0be",
    bright: "#6c6f85 #de293e #49af3d #eea02d #456eff #fe85d8 #2d9fa8 #bcc0cc",
  }),
  // Catppuccin, MIT.
  scheme("Catppuccin Mocha", {
    surface: "#1e1e2e #cdd6f4 #f5e0dc #f5e0dc80 #767a91",
    normal: "#45475a #f38ba8 #a6e3a1 #f9e2af #89b4fa #f5c2e7 #94e2d5 #a6adc8",
    bright: "#585b70 #f37799 #89d88b #ebd391 #74a8fc #f2aede #6bd7ca #bac2de",
  }),
  scheme("Diwali", {
    surface: "#2b0b3f #ffd98a #ff9d2f #ff9d2f80 #957264",
    normal: "#51304d #ff847d #5ec966 #e0a108 #9ea4ff #fb7cbd #0fc5cd #ffdd96",
    bright: "#957264 #febfb9 #7def84 #fec763 #c7cdfe #febad9 #14edf6 #ffffff",
  }),
  scheme("Movember", {
    surface: "#6b4237 #ffe7c3 #f6bd72 #3b262680 #c4a58b",
    normal: "#2c1a17 #f6aaa4 #9dd19d #d7bf7c #9ac4fb #e9aad3 #74d3d8 #ffe9c9",
    bright: "#b5947d #fed2cd #b7efb8 #f6dc94 #c9e0fe #fecdec #8df1f7 #ffffff",
  }),
  // the colours of Atom's One themes, MIT.
  scheme("Atom One Dark", {
    surface: "#282c34 #abb2bf #528bff #528bff80 #7d838e",
    normal: "#282c34 #e06c75 #98c379 #e5c07b #61afef #c678dd #56b6c2 #abb2bf",
    bright: "#5c6370 #e06c75 #98c379 #d19a66 #61afef #c678dd #56b6c2 #ffffff",
  }),
  // the colours of Atom's One themes, MIT.
  scheme("Atom One Light", {
    surface: "#fafafa #383a42 #526fff #526fff80 #7c7d82",
    normal: "#383a42 #e45649 #50a14f #c18401 #4078f2 #a626a4 #0184bc #a0a1a7",
    bright: "#696c77 #ca1243 #50a14f #986801 #4078f2 #a626a4 #0184bc #ffffff",
  }),
  scheme("Halloween", {
    surface: "#18100b #ff9f45 #a970ff #a970ff80 #975f2b",
    normal: "#422a15 #fa706a #7db530 #d19506 #9991ff #c280f0 #04bd94 #ffa958",
    bright: "#8c5828 #feb0a9 #a0dd55 #ffb924 #c1c0fe #deb3fe #12e8b7 #ffffff",
  }),
  scheme("Dia De Muertos", {
    surface: "#1d1129 #fff1dc #ff69a8 #ff69a880 #8e8183",
    normal: "#463949 #ff777b #27c762 #df9700 #67aaff #fb6db8 #01c0b9 #fff2e0",
    bright: "#8e8183 #ffb9b8 #53f184 #fec168 #aed1fe #feb4d7 #10ebe3 #ffffff",
  }),
  // Gruvbox, MIT.
  scheme("Gruvbox Dark", {
    surface: "#282828 #ebdbb2 #ebdbb2 #ebdbb280 #8a826d",
    normal: "#282828 #cc241d #98971a #d79921 #458588 #b16286 #689d6a #a89984",
    bright: "#928374 #fb4934 #b8bb26 #fabd2f #83a598 #d3869b #8ec07c #ebdbb2",
  }),
  // Gruvbox, MIT.
  scheme("Gruvbox Light", {
    surface: "#fbf1c7 #3c3836 #3c3836 #3c383680 #7f7969",
    normal: "#fbf1c7 #cc241d #98971a #d79921 #458588 #b16286 #689d6a #7c6f64",
    bright: "#928374 #9d0006 #79740e #b57614 #076678 #8f3f71 #427b58 #3c3836",
  }),
  // Material Theme, Apache-2.0.
  scheme("Material Dark", {
    surface: "#263238 #eeffff #ffcb6b #ffcb6b80 #8a989c",
    normal: "#000000 #f07178 #c3e88d #ffcb6b #82aaff #c792ea #89ddff #ffffff",
    bright: "#546e7a #f07178 #c3e88d #ffcb6b #82aaff #c792ea #89ddff #ffffff",
  }),
  // Material Theme, Apache-2.0; its text is too pale to read, so it has the darker grey.
  scheme("Material Light", {
    surface: "#fafafa #546e7a #e2931d #e2931d80 #6d838d",
    normal: "#000000 #e53935 #91b859 #e2931d #6182b8 #9c3eda #39adb5 #ffffff",
    bright: "#90a4ae #e53935 #91b859 #e2931d #6182b8 #9c3eda #39adb5 #ffffff",
  }),
  scheme("Manhattan", {
    surface: "#22262d #d8dde4 #f7c843 #f7c84380 #7d8288",
    normal: "#43474e #e58c84 #7aba7c #c3a450 #77abec #d68cbd #39bcc3 #dce0e7",
    bright: "#7d8288 #ffb5ae #9adf9c #e8c76d #a8cefe #fdade2 #5ce1e8 #ffffff",
  }),
  scheme("Plastic World", {
    surface: "#eef3ff #28336a #ff4a8d #ff4a8d80 #6d769e",
    normal: "#323d71 #d81327 #018c3f #a66200 #0172dc #c91b86 #00829e #d6dced",
    bright: "#6d769e #fe4145 #04af51 #ce7c05 #3592ff #f13fa6 #08a2c4 #ffffff",
  }),
  scheme("Basic", {
    surface: "#ffffff #000000 #7f7f7f #7f7f7f80 #808080",
    normal: "#0d0d0d #b32228 #03791f #7e5e01 #0161bd #a02a83 #057176 #e0e0e0",
    bright: "#595959 #e14948 #14a230 #a97f00 #1f84f4 #cc4ea9 #03999f #ffffff",
  }),
  scheme("Homebrew", {
    surface: "#000000 #35f11c #35f11c #35f11c80 #1a780e",
    normal: "#1c1c1c #f75d59 #33b544 #b99305 #4699fe #e161bc #0dadb4 #cfcfcf",
    bright: "#1a780e #ffb5ae #68eb72 #f6c401 #a8cefe #ffabe3 #10e6ef #ffffff",
  }),
  scheme("Grass", {
    surface: "#15703a #fff0a8 #ffffff #0a3d1f80 #c4d08c",
    normal: "#062613 #febfb9 #ace1ad #e8cf8c #b3d4ff #fabae4 #85e3e8 #fff2b1",
    bright: "#8ab071 #fee0dc #c1f9c1 #ffe6a3 #dae9fe #fedcf2 #a0faff #ffffff",
  }),
  scheme("Man Page", {
    surface: "#fdf3a0 #1a1a1a #7f7f7f #7f7f7f80 #807c56",
    normal: "#252521 #9b1e22 #006818 #774a00 #0053a4 #8a2470 #026266 #e2d990",
    bright: "#696649 #c03d3c #0e8927 #9d6304 #1870d0 #ae4190 #088187 #ffffff",
  }),
  scheme("Novel", {
    surface: "#dfdac5 #3a2423 #73635a #a4a39080 #7c6d64",
    normal: "#422d2b #852e2c #176020 #6f4502 #184f90 #793064 #045b5f #cbc4b2",
    bright: "#74645c #a54743 #317b37 #915b02 #306aaf #97487f #02787d #ffffff",
  }),
  scheme("Ocean", {
    surface: "#1f4bb0 #ffffff #c7dcff #c7dcff80 #9aaedb",
    normal: "#0a1f52 #feb5ae #a6dba7 #e1c885 #a8ceff #f3b4dd #7edde2 #ffffff",
    bright: "#8fa5d8 #ffdbd7 #bef6be #fde29b #d4e6ff #ffd7f0 #94f8fd #ffffff",
  }),
  scheme("Pro", {
    surface: "#0f0f0f #f2f2f2 #8a8a8a #8a8a8a80 #808080",
    normal: "#383838 #ef6661 #46b250 #b99305 #4699fe #da69b9 #0dadb4 #f3f3f3",
    bright: "#808080 #ffaba3 #70e277 #eebe08 #9dc7fe #ffa0e0 #0bdee7 #ffffff",
  }),
  scheme("Red Sands", {
    surface: "#76261f #ddcfae #ffffff #3b0f0b80 #b9947c",
    normal: "#2a0a08 #fdb1aa #a3d7a3 #dec582 #a2caff #f0b1da #7bd9de #e0d4b6",
    bright: "#aa7a66 #fed7d3 #baf3bb #fadf98 #cfe3fe #ffd2ee #90f5fa #ffffff",
  }),
  // Solarized, MIT.
  scheme("Solarized Dark", {
    surface: "#002b36 #839496 #93a1a1 #93a1a180 #697f83",
    normal: "#073642 #dc322f #859900 #b58900 #268bd2 #d33682 #2aa198 #eee8d5",
    bright: "#002b36 #cb4b16 #586e75 #657b83 #839496 #6c71c4 #93a1a1 #fdf6e3",
  }),
  // Solarized, MIT.
  scheme("Solarized Light", {
    surface: "#fdf6e3 #657b83 #586e75 #586e7580 #6d8188",
    normal: "#073642 #dc322f #859900 #b58900 #268bd2 #d33682 #2aa198 #eee8d5",
    bright: "#002b36 #cb4b16 #586e75 #657b83 #839496 #6c71c4 #93a1a1 #fdf6e3",
  }),
  scheme("Silver Aerogel", {
    surface: "#a4a7ab #0c0d0e #2f3338 #2f333880 #494b4d",
    normal: "#141516 #721216 #004b0e #543600 #003b7a #661752 #034649 #929598",
    bright: "#414345 #8f2a29 #046519 #704a01 #0c519b #812d6a #015f63 #ffffff",
  }),
  // Dracula, MIT.
  scheme("Dracula", {
    surface: "#282a36 #f8f8f2 #f8f8f2 #f8f8f280 #909194",
    normal: "#21222c #ff5555 #50fa7b #f1fa8c #bd93f9 #ff79c6 #8be9fd #f8f8f2",
    bright: "#6272a4 #ff6e6e #69ff94 #ffffa5 #d6acff #ff92df #a4ffff #ffffff",
  }),
  // Monokai as Visual Studio Code ships it, MIT.
  scheme("Monokai", {
    surface: "#272822 #f8f8f2 #f8f8f0 #f8f8f080 #90908a",
    normal: "#333333 #c4265e #86b42b #b3b42b #6a7ec8 #8c6bc8 #56adbc #e3e3dd",
    bright: "#666666 #f92672 #a6e22e #e2e22e #819aff #ae81ff #66d9ef #f8f8f2",
  }),
  // Nord, MIT; its accents darkened for a light background.
  scheme("Nord Light", {
    surface: "#e5e9f0 #2e3440 #4c566a #4c566a80 #6e737e",
    normal: "#3b4252 #a85a63 #647363 #7a705e #5e738b #7e6a81 #577482 #d8dee9",
    bright: "#4c566a #bf616a #778a6f #908367 #6d87a2 #997c97 #668b99 #eceff4",
  }),
  // Nord, MIT.
  scheme("Nord Dark", {
    surface: "#2e3440 #d8dee9 #eceff4 #eceff480 #808A9E",
    normal: "#3b4252 #bf616a #a3be8c #ebcb8b #81a1c1 #b48ead #88c0d0 #e5e9f0",
    bright: "#4c566a #bf616a #a3be8c #ebcb8b #81a1c1 #b48ead #8fbcbb #eceff4",
  }),
];

/**
 * The compact form in which the table writes a scheme: 21 colours in three strings, five in the
 * first and eight in each of the others. A colour's meaning comes only from its place, so swapping
 * two of them still compiles and still passes the format checks if both have six digits. Exactly
 * one space must stand between colours and none at the ends, because the strings are split at each
 * single space and a second one would give an empty entry. The types cannot count the colours; the
 * test of the table does.
 */
interface Colors {
  /** The background, text, cursor, selection and interface colours. */
  surface: string;
  /**
   * Eight colours in the order black, red, green, yellow, blue, magenta, cyan, white, which become
   * entries 0 to 7 of the palette. In Dracula, #21222c is entry 0, #ff5555 is entry 1 and #f8f8f2
   * is entry 7. The order has to match paletteOverridesNames, which names the entries by the same
   * places. Black and white are names of places rather than promises about the colour: in Rosé
   * Pine Dawn, a light scheme, black is the pale #f2e9e1 and white is the dark #575279.
   */
  normal: string;
  /**
   * The same eight colours in their bright form, as entries 8 to 15, so a bright colour stands
   * eight places after its normal one: in Dracula red is #ff5555 at 1 and bright red is #ff6e6e at
   * 9. Bright need not mean lighter. Flexoki Dark goes from #d14d41 to the darker #af3029,
   * Everforest Dark repeats all its normal colours except black, and Solarized keeps greys here,
   * such as #586e75 for bright green. Code should not compute these colours from the normal ones.
   */
  bright: string;
}

/**
 * Expands one compact entry of the table into a full record. It must stay a function declaration:
 * the table above calls it while the module loads, which works because declarations are hoisted,
 * whereas a const arrow function at this place would not be initialised yet and loading would
 * throw. It neither checks nor changes the colours, so a missing digit or a wrong count passes
 * through into the record and only shows up in the test of the table. Capitals in a colour, as in
 * Vellmar Dark's #8D91A5, are kept as written.
 */
function scheme(name: string, { surface, normal, bright }: Colors): ColorSchemeRecord {
  // The order here is the order of the surface string: background, text, cursor, selection,
  // interface. For Movember that gives #6b4237, #ffe7c3, #f6bd72, #3b262680 and #c4a58b. The cast
  // only tells the compiler that there are five parts; nothing checks it at run time. With four
  // colours terminalUIColor would be undefined, a sixth would be dropped silently, and a double
  // space would put an empty string in one place and move the following colours along by one.
  const [backgroundColor, foregroundColor, cursorColor, selectionColor, terminalUIColor] = surface.split(
    " ",
  ) as [string, string, string, string, string];
  // The space between the two strings matters: without it the last normal and the first bright
  // colour would join, in Dracula as #f8f8f2#6272a4, leaving 15 entries instead of 16 and moving
  // the bright ones down by one. The other fields are filled by name, so their order here is free.
  // The record is read-only by type but not frozen, and the lookup map holds this same object, so
  // a change forced past the types would reach everyone who uses the scheme.
  return {
    name,
    colorPaletteOverrides: `${normal} ${bright}`.split(" "),
    backgroundColor,
    cursorColor,
    foregroundColor,
    selectionColor,
    app: { terminalUIColor },
  };
}
