/**
 * The tabs whose workspace is being saved for the first time. Until the answer has come the workspace knows no
 * template, so a second save, as by a double click, would store another one.
 */
export const tabsInFirstSave = new Set<string>();
