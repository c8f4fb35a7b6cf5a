export const SPACING = 5;
export const LINE_HEIGHT = 1.2;

const clamp = (least: number, value: number, most: number) => Math.min(Math.max(value, least), most);

/** The popup's measures in pixels. The list shows half a row more than fits, to tell that it scrolls. */
export function getPopupSizes(fontSize: number) {
  const row = fontSize + 2 * SPACING;
  const list = clamp(70, (row + 2 * SPACING) * 5.5 + 2 * SPACING, 140);
  const description = clamp(40, 4.7 * LINE_HEIGHT * fontSize + 2 * SPACING, 100);
  return { row, list, description, width: clamp(240, 24 * fontSize, 320), height: list + description + 1 };
}
