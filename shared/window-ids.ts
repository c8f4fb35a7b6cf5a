/** The ids of everything that is not a primary window; primary windows count up from here. */
export const mainProcessId = 0;
export const backgroundProcessId = 1;
export const settingsWindowId = 2;

const isMainProcess = (id: number): boolean => id === mainProcessId;
const isBackgroundProcess = (id: number): boolean => id === backgroundProcessId;
/** Whether the id is that of a window, of whichever kind. */
export const isUiProcess = (id: number): boolean => !isMainProcess(id) && !isBackgroundProcess(id);
