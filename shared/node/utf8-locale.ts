/** A locale with UTF-8 that every system has. Most versions of macOS lack "C.UTF-8". */
export const UTF8_LOCALE = process.platform === "darwin" ? "en_US.UTF-8" : "C.UTF-8";
