import type { FrameSource } from "./emulator-internals.ts";
import type { WriteQueue } from "./write-queue.ts";

/** How often a terminal is drawn while output floods in, which nobody can read. */
const FLOOD_INTERVAL_MS = 50;

/** Draws a terminal with the page's next frame, or less often while much output is still waiting. */
export class DrawingPace implements FrameSource {
  #output: WriteQueue;
  #lastDrawing = 0;
  #delay: ReturnType<typeof setTimeout> | undefined;
  #drawAfterDelay = () => {};
  #frame = 0;

  constructor(output: WriteQueue) {
    this.#output = output;
    output.onWritten.subscribe(() => this.#delay !== undefined && !output.isBehind && this.#drawAfterDelay());
  }

  readonly requestAnimationFrame = (draw: () => void): number => {
    const drawWithNextFrame = () => {
      this.#endDelay();
      this.#frame = requestAnimationFrame((now) => {
        this.#lastDrawing = now;
        draw();
      });
    };
    const wait = this.#output.isBehind ? this.#lastDrawing + FLOOD_INTERVAL_MS - performance.now() : 0;
    if (wait > 0) {
      this.#drawAfterDelay = drawWithNextFrame;
      this.#delay = setTimeout(drawWithNextFrame, wait);
    } else drawWithNextFrame();
    // Any number will do, since there is only one request at a time.
    return 1;
  };

  readonly cancelAnimationFrame = (): void => {
    this.#endDelay();
    cancelAnimationFrame(this.#frame);
  };

  #endDelay(): void {
    clearTimeout(this.#delay);
    this.#delay = undefined;
  }
}
