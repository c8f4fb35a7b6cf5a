export const HIDE_CURSOR = "\x1b[?25l";
export const SHOW_CURSOR = "\x1b[?25h";
export const DISABLE_ALT_BUFFER = "\x1b[?1049l";
export const DISABLE_MOUSE_EVENTS = "\x1b[?1000l\x1b[?1002l\x1b[?1003l\x1b[?1005l\x1b[?1006l\x1b[?1015l";

/** How a program is told of a click, the wheel or the pointer's way, if it has asked for that. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: the sequence begins with one
export const mouseReport = /^\x1b\[<[\d;]+[Mm]$/;

// biome-ignore lint/suspicious/noControlCharactersInRegex: the sequences begin with one
const screenSwitch = /\x1b\[\?(?:47|1047|1049)[hl]/g;

/** Whether the last switch in this text is to the full screen, and not back from it; undefined without a switch. */
export const endsOnFullScreen = (text: string): boolean | undefined =>
  text.match(screenSwitch)?.at(-1)?.endsWith("h");
