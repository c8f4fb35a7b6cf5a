import { WebglAddon } from "@xterm/addon-webgl";
import type { Terminal } from "@xterm/xterm";
import { logger } from "#shared/logger/logger.ts";

let isGpuUsable: boolean | undefined;

/** Programs that stand in for a graphics card. */
const softwareRenderers = /swiftshader|llvmpipe|softpipe|basic render/i;

/** Without a real graphics card the emulator's own renderer is several times as fast. */
function canUseGpu(): boolean {
  isGpuUsable ??= detectGpu();
  return isGpuUsable;
}

function detectGpu(): boolean {
  const context = document
    .createElement("canvas")
    .getContext("webgl2", { failIfMajorPerformanceCaveat: true });
  if (!context) return false;
  // Some browsers give a context all the same.
  const info = context.getExtension("WEBGL_debug_renderer_info");
  const name = info && context.getParameter(info.UNMASKED_RENDERER_WEBGL);
  loseContext(context);
  return !softwareRenderers.test(String(name));
}

/** Gives the context back now: a page has only sixteen, and does not miss one until memory is tidied up. */
const loseContext = (context: WebGL2RenderingContext | null) =>
  context?.getExtension("WEBGL_lose_context")?.loseContext();

/**
 * Draws a terminal on the graphics card while it is shown. Whenever that doesn't work, the emulator's own
 * renderer draws it.
 */
export class GpuRenderer {
  #terminal: Terminal;
  #addon: WebglAddon | undefined;
  #hasFailed = false;

  constructor(terminal: Terminal) {
    this.#terminal = terminal;
  }

  start(): void {
    if (this.#addon || this.#hasFailed || !this.#terminal.element || !canUseGpu()) return;
    try {
      this.#addon = new WebglAddon();
      this.#addon.onContextLoss(() => this.#fail(new Error("The graphics context of a terminal was lost")));
      this.#terminal.loadAddon(this.#addon);
      document.fonts.addEventListener("loadingdone", this.#redrawFonts);
    } catch (error) {
      this.#fail(error);
    }
  }

  stop(): void {
    if (!this.#addon) return;
    const addon = this.#addon;
    this.#addon = undefined;
    document.fonts.removeEventListener("loadingdone", this.#redrawFonts);
    const canvases = [...this.#terminal.element!.querySelectorAll("canvas")];
    const contexts = canvases.map((canvas) => canvas.getContext("webgl2"));
    addon.dispose();
    contexts.forEach(loseContext);
  }

  #fail(error: unknown): void {
    logger.exception("A terminal goes on without the graphics card", error);
    this.#hasFailed = true;
    this.stop();
  }

  /** Characters that were drawn before their font was there. */
  readonly #redrawFonts = () => this.#addon?.clearTextureAtlas();
}
