const isMac = navigator.userAgent.includes("Macintosh");

const keyNames: Record<string, string> = {
  plus: "+",
  space: " ",
  esc: "escape",
  return: "enter",
  "↑": "arrowup",
  "→": "arrowright",
  "↓": "arrowdown",
  "←": "arrowleft",
};
for (const direction of ["up", "down", "left", "right"]) keyNames[direction] = `arrow${direction}`;

/** Whether a key press is the one that a text such as "CmdOrCtrl+Plus" names. */
export function isAccelerator(event: KeyboardEvent, accelerator: string): boolean {
  // The last part is the key, which may be a plus itself.
  const parts = accelerator.toLowerCase().split(/\+(?=.)/);
  const name = parts.pop()!;
  const key = keyNames[name] ?? name;
  const has = (...names: string[]) => names.some((modifier) => parts.includes(modifier));
  const typed = event.key.toLowerCase();
  // On a non-Latin layout a letter is matched by its position; on a Latin one by what it types.
  const hasKey = typed === key || (!/^[a-z]$/.test(typed) && event.code.toLowerCase() === `key${key}`);
  return (
    hasKey &&
    event.ctrlKey === (has("ctrl", "control") || (!isMac && has("cmdorctrl", "commandorcontrol"))) &&
    event.metaKey === (has("cmd", "command", "meta", "super", "win") || (isMac && has("cmdorctrl"))) &&
    event.altKey === has("alt", "option") &&
    // A plus is written with Shift on most keyboards.
    (event.shiftKey === has("shift") || key === "+")
  );
}
