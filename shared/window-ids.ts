/** Processes that are no primary window; primary windows count on from here. */
export const mainProcessId = 0;
export const backgroundProcessId = 1;
export const settingsWindowId = 2;
