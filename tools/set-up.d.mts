export function isOnPath(command: string): boolean;
export function installSystemPackages(packages: string[]): void;
