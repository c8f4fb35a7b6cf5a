import { WebglAddon } from "@xterm/addon-webgl";
import type { Terminal } from "@xterm/xterm";
import { logger } from "#shared/logger/logger.ts";

let isGpuUsable: boolean | undefined;

/** Software renderers that pose as a graphics card. */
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
  // Some browsers return a context even without a graphics card.
  const info = context.getExtension("WEBGL_debug_renderer_info");
  const name = info && context.getParameter(info.UNMASKED_RENDERER_WEBGL);
  loseContext(context);
  return !softwareRenderers.test(String(name));
}

/** Releases the context now: a page has only sixteen, and would otherwise get it back only on garbage collection. */
const loseContext = (context: WebGL2RenderingContext | null) =>
  context?.getExtension("WEBGL_lose_context")?.loseContext();

/**
 * Renders a terminal on the graphics card while it is visible. Whenever that fails, the emulator's own renderer
 * takes over.
 */
export class GpuRenderer {
  #terminal: Terminal;
  #addon: WebglAddon | undefined;
  #isBroken = false;

  constructor(terminal: Terminal) {
    this.#terminal = terminal;
  }

  start(): void {
    const { element } = this.#terminal;
    if (this.#addon || this.#isBroken || !element || !canUseGpu()) return;
    try {
      this.#addon = new WebglAddon();
      this.#terminal.loadAddon(this.#addon);
      element.addEventListener("webglcontextlost", this.#handleLoss, { capture: true });
      document.fonts.addEventListener("loadingdone", this.#redrawFonts);
    } catch (error) {
      logger.exception("A terminal cannot be drawn on the graphics card", error);
      this.#isBroken = true;
      this.stop();
    }
  }

  stop(): void {
    if (!this.#addon) return;
    const addon = this.#addon;
    this.#addon = undefined;
    const element = this.#terminal.element!;
    element.removeEventListener("webglcontextlost", this.#handleLoss, { capture: true });
    document.fonts.removeEventListener("loadingdone", this.#redrawFonts);
    const contexts = [...element.querySelectorAll("canvas")].map((canvas) => canvas.getContext("webgl2"));
    addon.dispose();
    contexts.forEach(loseContext);
  }

  /** The add-on would wait for the context to come back, with nothing on the screen. */
  readonly #handleLoss = () => {
    logger.info("A terminal has lost its graphics context, and goes on without");
    this.stop();
  };

  /** Redraws characters that were rendered before their font had loaded. */
  readonly #redrawFonts = () => this.#addon?.clearTextureAtlas();
}
