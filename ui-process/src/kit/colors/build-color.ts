/** A colour that a class gives a value by declaring `name`, and that others use by its `value`. */
export interface ColorToken {
  name: string;
  value: string;
}

export const buildColor = (name: string): ColorToken => ({ name, value: `var(${name})` });
