import type { Terminal } from "@xterm/xterm";
import { logger } from "#shared/logger/logger.ts";
import { colorSchemes } from "#shared/terminal/color-schemes.ts";
import { type CellSize, getTerminalCellDimensions } from "../emulator-internals.ts";

const PREMEASURED_SIZES = [9, 10, 11, 12, 13, 14];
const styles = ["", "italic ", "bold ", "italic bold "];

/** By font and size, as CSS names them. */
const cellSizes = new Map<string, CellSize>();
let measuringElement: HTMLSpanElement | undefined;
let textMeasure: OffscreenCanvasRenderingContext2D | undefined;

/** A font that fails to load is not an error: the next one in the stack replaces it. */
async function loadFont(font: string): Promise<void> {
  try {
    await document.fonts.load(font);
  } catch (error) {
    logger.exception("A terminal font cannot be loaded", error);
  }
}

/** The font stack for the emulator, with a fallback that every system has for missing glyphs. */
export const toFontStack = (family: string): string => `"${family}", monospace`;

export async function preloadFont(family: string): Promise<void> {
  await Promise.all(styles.map((style) => loadFont(`${style}9px ${toFontStack(family)}`)));
}

/**
 * The line height at which the emulator's rows hold all of a loaded font. By itself it makes them as high as the rounded
 * size of the font, which can cut the lowest pixels off, and with them a whole underscore.
 */
export function lineHeightFor(fontStack: string, fontSize: number): number {
  textMeasure ??= new OffscreenCanvas(1, 1).getContext("2d")!;
  textMeasure.font = `${fontSize}px ${fontStack}`;
  const metrics = textMeasure.measureText("_gjpqy|");
  const height = metrics.fontBoundingBoxAscent + metrics.fontBoundingBoxDescent;
  const missing = metrics.actualBoundingBoxDescent - metrics.fontBoundingBoxDescent;
  // The emulator rounds the product down, so it must not fall just below a whole pixel.
  return missing > 0 ? (height + Math.ceil(missing) + 0.01) / height : 1;
}

/** The cell size that the emulator uses, or will use once it renders. */
export async function measureTerminalCellSize(terminal: Terminal): Promise<CellSize | undefined> {
  const drawn = getTerminalCellDimensions(terminal);
  if (drawn) return drawn;
  const { fontFamily, fontSize } = terminal.options;
  if (!fontFamily || !fontSize) return undefined;
  const size = await measureFontCellSize(fontFamily, fontSize);
  return size.width && size.height ? size : undefined;
}

async function measureFontCellSize(family: string, fontSize: number): Promise<CellSize> {
  const font = `${fontSize}px ${family}`;
  const known = cellSizes.get(font);
  if (known) return known;
  await loadFont(font);
  const element = getMeasuringElement();
  Object.assign(element.style, { fontFamily: family, fontSize: `${fontSize}px`, display: "inline" });
  const { width, height } = element.getBoundingClientRect();
  element.style.display = "none";
  cellSizes.set(font, { width, height });
  return { width, height };
}

function getMeasuringElement(): HTMLSpanElement {
  if (measuringElement) return measuringElement;
  measuringElement = document.createElement("span");
  measuringElement.setAttribute("data-char-measure-element", "");
  measuringElement.textContent = "X";
  Object.assign(measuringElement.style, {
    position: "absolute",
    lineHeight: "normal",
    opacity: "0",
    pointerEvents: "none",
    display: "none",
  });
  document.body.append(measuringElement);
  return measuringElement;
}

/** Measures all fonts in advance, so that layouts that depend on their cells need not wait later. */
async function premeasureTerminalFonts(): Promise<void> {
  const families = colorSchemes.getFontFamilies();
  await Promise.all(families.map(preloadFont));
  for (const size of PREMEASURED_SIZES) {
    await Promise.all(families.map((family) => measureFontCellSize(toFontStack(family), size)));
  }
}

let isPremeasuring = false;

/** Once a window has shown a terminal, it measures all fonts when it is next idle. */
export function premeasureWhenIdle(): void {
  if (isPremeasuring) return;
  isPremeasuring = true;
  requestIdleCallback(() =>
    premeasureTerminalFonts().catch((error) => logger.exception("The fonts cannot be measured", error)),
  );
}
