/** A CSS variable: a class sets it through `name`, and rules read it through `value`. */
export interface ColorToken {
  name: string;
  value: string;
}

export const buildColor = (name: string): ColorToken => ({ name, value: `var(${name})` });
