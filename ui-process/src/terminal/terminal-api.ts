import { SearchAddon } from "@xterm/addon-search";
import { SerializeAddon } from "@xterm/addon-serialize";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebLinksAddon } from "@xterm/addon-web-links";
import type { IBuffer, ITerminalOptions, Terminal } from "@xterm/xterm";
import { getEnvironment } from "#shared/environment/environment.ts";
import { type Stream, Subject } from "#shared/event-stream.ts";
import { invariant } from "#shared/invariant.ts";
import { logger } from "#shared/logger/logger.ts";
import type { HostFields } from "#shared/records/host.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { throttle } from "#shared/throttle.ts";
import type { Clipboard } from "../base/desktop/clipboard.ts";
import { openExternal } from "../base/desktop/open-external.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import { shortcutsBinder } from "../base/shortcuts/shortcuts-binder.ts";
import { denyBrowser } from "../base/window/deny-browser.ts";
import { AutoFitAddon } from "./addons/auto-fit-addon.ts";
import { CursorAddon } from "./addons/cursor-addon.ts";
import { HighlightAddon } from "./addons/highlight-addon.ts";
import { Osc52ClipboardAddon } from "./addons/osc52-clipboard-addon.ts";
import { RevealCursorAddon } from "./addons/reveal-cursor-addon.ts";
import { ScrollbarAddon } from "./addons/scrollbar-addon.ts";
import { ShellIntegrationBridgeAddon } from "./addons/shell-integration-bridge-addon.ts";
import { playBell } from "./bell.ts";
import { DrawingPace } from "./drawing-pace.ts";
import {
  type CellSize,
  drawFrugally,
  fitAlternateScreen,
  forgetAltGr,
  forgetClearedSelections,
  freeClearedLines,
  limitRepetition,
  onOutgoingData,
  rememberLinks,
  searchLinesOnce,
  sendComposedTextAtOnce,
  setTerminalIsMac,
  surviveFailures,
  takeHeightAtOnce,
} from "./emulator-internals.ts";
import { allowEmulatorStyles } from "./emulator-styles.ts";
import { toEmulatorTheme } from "./emulator-theme.ts";
import { lineHeightFor, measureTerminalCellSize, preloadFont, toFontStack } from "./fonts/terminal-font.ts";
import { GpuRenderer } from "./gpu-renderer.ts";
import { OutgoingData } from "./outgoing-data.ts";
import { Pasting } from "./pasting.ts";
import { resizeTerminal } from "./resize-terminal.ts";
import {
  altSignOf,
  classifyTerminalKey,
  controlCharacterOf,
  isLinkActivation,
  isModifierKey,
  isPlainCtrlV,
  typesSign,
} from "./terminal-keys.ts";
import { WriteQueue } from "./write-queue.ts";

export interface TerminalApiInit {
  /** The terminal's id. */
  id: string;
  clipboard: Clipboard;
  emulator: { Terminal: typeof Terminal };
  /** Whether remote programs may write the clipboard. */
  osc52Enabled?: boolean;
}

interface WidgetOptions {
  backspace: HostFields["backspace"];
  rightClickToPaste: boolean;
  enableBellSound: boolean;
  osc52Enabled: boolean;
}

interface SearchOptions {
  incremental?: boolean;
}

const WHEEL_INTERVAL_MS = 300;
const BACKSPACE = { default: "\x7f", legacy: "\b" };

/**
 * One terminal of a window. It lives as long as its session, and keeps receiving output while it is not on the
 * page.
 */
export class TerminalApi {
  readonly id: string;
  readonly clipboard: Clipboard;
  readonly terminal: Terminal;
  readonly initialOptions: ITerminalOptions;
  readonly options: WidgetOptions;
  readonly flowControl: WriteQueue;
  readonly disposables = new DisposableStore();

  readonly autoFitAddon = new AutoFitAddon();
  readonly serializeAddon = new SerializeAddon();
  readonly searchAddon = new SearchAddon();
  readonly cursorAddon = new CursorAddon();
  readonly highlightAddon = new HighlightAddon(() => this.flowControl.isBehind);
  readonly shellIntegrationBridgeAddon = new ShellIntegrationBridgeAddon();

  readonly onPaste = new Subject<string>();
  /** Emits while the pointer is over a link, and undefined once it has left. */
  readonly onHoverLink = new Subject<MouseEvent | undefined>();
  readonly onLinkActivate = new Subject<string>();
  /** Keys that no shortcut has handled. Preventing their default keeps them from the remote. */
  readonly onKeyboardEvent = new Subject<KeyboardEvent>();
  readonly onAttachedToDomNode = new Subject<void>();
  readonly onGlobalShortcutEvent = new Subject<string>();
  readonly onBufferChange = new Subject<IBuffer>();
  /** The user has cleared the terminal, which no output tells of. */
  readonly onClear = new Subject<void>();
  readonly onFocus = new Subject<void>();
  readonly onBlur = new Subject<void>();
  readonly onSearchRequest = new Subject<void>();
  readonly onZoomIn = new Subject<void>();
  readonly onZoomOut = new Subject<void>();
  /** The user turns the wheel. */
  readonly onScroll = new Subject<WheelEvent>();
  readonly onBinary = new Subject<Uint8Array>();
  readonly onResize = new Subject<{ cols: number; rows: number }>();

  readonly #revealCursorAddon = new RevealCursorAddon(() => this.cursorAddon.tellRect());
  readonly #outgoing = new OutgoingData();
  readonly #listenerLifetime = new AbortController();
  readonly #renderer: GpuRenderer;
  readonly #pasting: Pasting;
  /** The element in which the terminal is to be shown once its font has loaded. */
  #container: HTMLElement | undefined;
  /** What had the focus when it was asked for before the emulator was on the page. */
  #focusWantedFrom: Element | null = null;
  #isVisible = true;
  #isSizeKept = false;
  #isDisposed = false;
  #fontFamily: string | undefined;

  constructor({ id, clipboard, emulator, osc52Enabled = true }: TerminalApiInit) {
    this.id = id;
    this.clipboard = clipboard;
    this.options = {
      backspace: "legacy",
      rightClickToPaste: false,
      enableBellSound: false,
      osc52Enabled,
    };
    allowEmulatorStyles();

    const { platform } = getEnvironment();
    this.terminal = new emulator.Terminal({
      ...(platform === "win" && { windowsPty: { backend: "conpty" } }),
      macOptionClickForcesSelection: true,
      rightClickSelectsWord: false,
      allowProposedApi: true,
      linkHandler: {
        activate: (event, uri) => {
          if (isLinkActivation(event)) this.onLinkActivate.emit(uri);
        },
        hover: (event) => this.onHoverLink.emit(event),
        leave: () => this.onHoverLink.emit(undefined),
      },
    });
    setTerminalIsMac(this.terminal, platform === "mac");
    surviveFailures(this.terminal);
    limitRepetition(this.terminal);
    fitAlternateScreen(this.terminal);
    rememberLinks(this.terminal);
    this.initialOptions = { ...this.terminal.options };
    this.flowControl = new WriteQueue(this.terminal);
    this.#renderer = new GpuRenderer(this.terminal);
    this.#pasting = new Pasting(this.terminal, clipboard, this.#outgoing);

    this.terminal.onSelectionChange(() => {
      // While the user types into the search field, each match is selected, too.
      const hasFocus = document.activeElement === this.terminal.textarea;
      if (this.options.rightClickToPaste && hasFocus) this.copySelectionToClipboard();
    });
    this.terminal.attachCustomKeyEventHandler((event) => !this.#tryHandleKeyboardEvent(event));
    this.terminal.onBell(() => {
      if (this.options.enableBellSound) playBell();
    });

    // Loaded now, because a terminal receives output, and can be serialized, before it is first shown.
    this.terminal.loadAddon(this.shellIntegrationBridgeAddon);
    this.terminal.loadAddon(new Unicode11Addon());
    this.terminal.unicode.activeVersion = "11";
    this.terminal.loadAddon(this.serializeAddon);

    this.disposables
      .add(() => this.#listenerLifetime.abort())
      .add(() => this.#renderer.stop())
      .add(this.#pasting)
      .add(this.flowControl)
      .add(this.terminal)
      .add(onOutgoingData(this.terminal, (text, isTyped) => this.#outgoing.push(text, isTyped)))
      .add(this.terminal.buffer.onBufferChange((buffer) => this.onBufferChange.emit(buffer)))
      .add(this.terminal.onResize((size) => this.onResize.emit(size)))
      .add(
        this.terminal.onBinary((data) =>
          this.onBinary.emit(Uint8Array.from(data, (character) => character.charCodeAt(0))),
        ),
      )
      .add(this.shellIntegrationBridgeAddon.onShellPromptDimensions.subscribe(() => {}));
  }

  // Events

  /** Everything that is sent to the remote, except `onBinary`. */
  get onData(): Stream<string> {
    return this.#outgoing.stream;
  }

  /** The part of `onData` that comes from the user, not from the emulator. */
  get onTypedData(): Stream<string> {
    return this.#outgoing.typed;
  }

  get cursorRect() {
    return this.cursorAddon.cursorRect;
  }

  get onInput() {
    return this.shellIntegrationBridgeAddon.onUserInput;
  }

  get onCwdChange() {
    return this.shellIntegrationBridgeAddon.onCwdChange;
  }

  get onCommandStarted() {
    return this.shellIntegrationBridgeAddon.onCommandStarted;
  }

  get onCommandExited() {
    return this.shellIntegrationBridgeAddon.onCommandExited;
  }

  // Place on the page

  /** Shows the terminal in an element. Of several calls the last one wins, whichever font loads first. */
  async moveTo(container: HTMLElement): Promise<void> {
    this.#container = container;
    if (!this.terminal.element) {
      await this.#loadFont();
      if (this.#container !== container || this.#isDisposed) return;
    }
    // Another call for the same element may have been faster.
    if (this.terminal.element?.parentElement !== container) this.#attach(container);
    this.#show();
    const from = this.#focusWantedFrom;
    this.#focusWantedFrom = null;
    if (from && [from, document.body].includes(document.activeElement!)) this.focus();
  }

  /**
   * Takes the terminal off the page, where it keeps running. Does nothing for an element that it has already left.
   */
  detach(container = this.#container): void {
    if (container !== this.#container) return;
    this.#container = undefined;
    this.#takeOff();
  }

  setVisibility(isVisible: boolean): void {
    this.#isVisible = isVisible;
    this.#show();
  }

  dispose(): void {
    this.#isDisposed = true;
    this.disposables.dispose();
  }

  async #loadFont(): Promise<void> {
    for (let loaded: string | undefined; this.#fontFamily && loaded !== this.#fontFamily; ) {
      loaded = this.#fontFamily;
      await preloadFont(loaded);
    }
    this.#fitRowsToFont();
  }

  #attach(container: HTMLElement): void {
    const { element } = this.terminal;
    if (element) {
      this.#takeOff();
      container.append(element);
    } else {
      this.terminal.open(container);
      drawFrugally(this.terminal, new DrawingPace(this.flowControl));
      takeHeightAtOnce(this.terminal);
      forgetClearedSelections(this.terminal);
      sendComposedTextAtOnce(this.terminal);
      this.#setupEventListeners();
      this.#setupPostRenderAddons();
    }
    this.onAttachedToDomNode.emit();
  }

  #takeOff(): void {
    this.autoFitAddon.disable();
    this.#renderer.stop();
    this.terminal.element?.remove();
  }

  /** Only a visible terminal follows its container's size and uses the graphics card. */
  #show(): void {
    if (this.#isVisible && this.terminal.element?.parentElement) {
      this.#renderer.start();
      this.terminal.element.classList.toggle("vellmar-kept-size", this.#isSizeKept);
      if (this.#isSizeKept) {
        this.autoFitAddon.disable();
        this.#revealCursorAddon.enable();
      } else {
        this.autoFitAddon.enable();
      }
    } else {
      this.autoFitAddon.disable();
      this.#renderer.stop();
    }
  }

  #setupPostRenderAddons(): void {
    const { terminal } = this;
    const links = new WebLinksAddon(
      (event, url) => {
        if (isLinkActivation(event)) openExternal({ title: url, url });
      },
      {
        hover: (event) => this.onHoverLink.emit(event),
        leave: () => this.onHoverLink.emit(undefined),
      },
    );
    terminal.loadAddon(this.autoFitAddon);
    terminal.loadAddon(this.#revealCursorAddon);
    this.onTypedData.subscribe(() => this.#revealCursorAddon.noteTyping());
    terminal.loadAddon(links);
    terminal.loadAddon(this.searchAddon);
    searchLinesOnce(terminal, this.searchAddon);
    terminal.loadAddon(this.cursorAddon);
    terminal.loadAddon(new ScrollbarAddon({ autoHide: true }));
    terminal.loadAddon(this.highlightAddon);
    if (this.options.osc52Enabled) terminal.loadAddon(new Osc52ClipboardAddon(this.clipboard));
  }

  #setupEventListeners(): void {
    const { element, textarea } = this.terminal;
    invariant(element && textarea);
    const { signal } = this.#listenerLifetime;
    const listen = element.addEventListener.bind(element);

    listen(
      "contextmenu",
      (event) => {
        event.preventDefault();
        if (this.options.rightClickToPaste) void this.#pasting.pasteFromClipboard();
      },
      { signal },
    );
    const tellOfWheel = throttle((event: WheelEvent) => {
      requestAnimationFrame(() => this.onScroll.emit(event));
    }, WHEEL_INTERVAL_MS);
    signal.addEventListener("abort", tellOfWheel.cancel);
    listen("wheel", tellOfWheel, { signal, passive: true });
    // The browser's own paste, by middle button or shortcut, needs the same sanitising as ours.
    listen("paste", (event) => this.#pasting.takeBrowserPaste(event), { signal, capture: true });
    listen(
      "dragover",
      (event) => {
        event.preventDefault();
        event.stopPropagation();
      },
      { signal },
    );
    listen("drop", (event) => void this.#pasting.takeDrop(event), { signal });
    textarea.addEventListener("focus", () => this.onFocus.emit(), { signal, passive: true });
    textarea.addEventListener("blur", () => this.onBlur.emit(), { signal, passive: true });
    // The emulator has sent the key. The browser would also type some of them, such as blanks and capitals, into the
    // hidden field, and keep an undo step with its page nodes for each.
    this.terminal.onKey(({ domEvent }) => domEvent.preventDefault());
  }

  // Input and output

  /**
   * Resolves once the text is in the terminal. Awaiting it keeps a source from being read faster than it is
   * rendered.
   */
  write(data: string): Promise<void> {
    return this.flowControl.write(data);
  }

  /** What this function takes of the user's typing is not sent. */
  holdTyping(take: (keys: string) => boolean): void {
    this.#outgoing.holder = take;
  }

  /** Sends a text as if the user had typed it. */
  type(text: string): void {
    this.terminal.input(text);
  }

  paste(text: string): void {
    this.#pasting.paste(text);
  }

  /** For a paste that goes past the emulator, to the shell of this terminal alone. */
  keysOfPaste(text: string): string {
    return this.#pasting.keysOf(text);
  }

  /** Before the emulator is on the page, it takes the focus when it gets there, unless the user has moved on. */
  focus(): void {
    if (!this.terminal.element) this.#focusWantedFrom = document.activeElement;
    this.terminal.focus();
  }

  clear(): void {
    if (this.#isSizeKept) {
      this.#clearScrollback();
    } else {
      this.terminal.clear();
      this.onClear.emit();
    }
    freeClearedLines(this.terminal);
  }

  /** What such a terminal shows is another's screen, and must stay equal to it. */
  #clearScrollback(): void {
    const { scrollback } = this.terminal.options;
    this.terminal.options.scrollback = 0;
    this.terminal.options.scrollback = scrollback;
  }

  selectAll(): void {
    this.terminal.selectAll();
  }

  clearSelection(): void {
    this.terminal.clearSelection();
  }

  scrollToBottom(): void {
    this.terminal.scrollToBottom();
  }

  resize(cols: number, rows: number): void {
    resizeTerminal(this.terminal, cols, rows);
  }

  /** From now on the terminal does not follow its container, which scrolls if it is too small. */
  keepSize(cols: number, rows: number): void {
    this.#isSizeKept = true;
    this.#show();
    this.resize(cols, rows);
  }

  copySelectionToClipboard(): void {
    const text = this.terminal.getSelection();
    // A double click on an empty place selects nothing but blanks, which the emulator leaves out.
    if (!text) return;
    this.clipboard
      .writeText(text)
      .catch((error) => logger.exception("The clipboard could not be written", error));
  }

  /** The screen as escape sequences that redraw it, with this many rows of scrollback. */
  serialize(scrollback?: number): string {
    // The alternate screen would begin filled with the colours in which the next text is to be printed.
    return this.serializeAddon.serialize({ scrollback }).replace("\x1b[?1049h", "\x1b[0m$&");
  }

  findNext(term: string, options?: SearchOptions): boolean {
    return this.searchAddon.findNext(term, options);
  }

  findPrev(term: string, options?: SearchOptions): boolean {
    // Above the first match, the emulator misses one that lies further down on the same long line.
    return this.searchAddon.findPrevious(term, options) || this.searchAddon.findPrevious(term, options);
  }

  setUpHookToCleanUpIntegrationShellCommandFromViewport(options?: { isReplay: boolean }): void {
    this.disposables.add(
      this.shellIntegrationBridgeAddon.cleanUpShellIntegrationOutput(this.terminal, options),
    );
  }

  // Settings

  setTheme(scheme: ColorSchemeRecord): void {
    this.terminal.options.theme = toEmulatorTheme(scheme);
    this.highlightAddon.updateColors(scheme.name);
    this.updateTerminalView();
  }

  /** A visible terminal keeps its font until the new one has loaded, because cells are measured only once. */
  setFontFamily(family: string): void {
    this.#fontFamily = family;
    const apply = () => {
      if (this.#fontFamily !== family || this.#isDisposed) return;
      this.terminal.options.fontFamily = toFontStack(family);
      this.#fitRowsToFont();
      this.updateTerminalView();
    };
    if (this.terminal.element) void preloadFont(family).then(apply);
    else apply();
  }

  setFontSize(pixels: number): void {
    this.terminal.options.fontSize = pixels;
    this.#fitRowsToFont();
    this.updateTerminalView();
  }

  #fitRowsToFont(): void {
    const { options } = this.terminal;
    if (options.fontFamily && options.fontSize) {
      options.lineHeight = lineHeightFor(options.fontFamily, options.fontSize);
    }
  }

  setScrollback(rows: number): void {
    this.terminal.options.scrollback = rows;
  }

  setOptionIsMeta(isMeta: boolean): void {
    if (getEnvironment().platform === "mac") this.terminal.options.macOptionIsMeta = isMeta;
  }

  setBrightenBoldText(isBright: boolean): void {
    this.terminal.options.drawBoldTextInBrightColors = isBright;
  }

  setKeywordsHighlighting(isEnabled: boolean): void {
    this.highlightAddon.enable(isEnabled);
  }

  setBellSoundEnabled(isEnabled: boolean): void {
    this.options.enableBellSound = isEnabled;
  }

  setBackspaceMode(mode: WidgetOptions["backspace"]): void {
    this.options.backspace = mode;
  }

  /** What the Backspace key sends to this terminal's host. */
  get backspaceCode(): string {
    return BACKSPACE[this.options.backspace];
  }

  setRightClickToPaste(isEnabled: boolean): void {
    this.options.rightClickToPaste = isEnabled;
  }

  /** Briefly resizes the terminal, which makes programs redraw themselves. */
  updateTerminalView(): void {
    if (!this.autoFitAddon.isEnabled) return;
    const { cols, rows } = this.terminal;
    this.terminal.resize(cols, Math.max(1, rows - 1));
    this.autoFitAddon.fitNow();
  }

  // Queries

  get size(): { cols: number; rows: number } {
    const { cols, rows } = this.terminal;
    return { cols, rows };
  }

  get bufferType(): "normal" | "alternate" {
    return this.terminal.buffer.active.type;
  }

  get textareaElement(): HTMLTextAreaElement | undefined {
    return this.terminal.textarea;
  }

  /** Whether the terminal has been on the page; it may have been taken off since. */
  get isAttachedToDOM(): boolean {
    return this.terminal.element !== undefined;
  }

  getCharSize(): Promise<CellSize | undefined> {
    return measureTerminalCellSize(this.terminal);
  }

  tryDetectPasswordPrompt(isPrompt: (line: string) => boolean): boolean {
    const { active } = this.terminal.buffer;
    if (active.type !== "normal") return false;
    const line = active.getLine(active.baseY + active.cursorY);
    return line !== undefined && isPrompt(line.translateToString(true));
  }

  // Keys

  /** Returns true for a key that must not be sent to the remote. */
  #tryHandleKeyboardEvent(event: KeyboardEvent): boolean {
    if (event.type === "keydown") {
      // The sign of AltGr has come by now, unannounced if it is on a dead key as the "~" of a Danish keyboard.
      if (!(typesSign(event) || isModifierKey(event))) forgetAltGr(this.terminal);
      if (
        this.#tryTypeWithAltGr(event) ||
        this.#tryHandleGlobalShortcut(event) ||
        this.#tryHandleTerminalShortcut(event)
      )
        return true;
      if (this.#isBoundCtrlV(event)) {
        event.preventDefault();
        void this.#pasting.pasteFromClipboard().then((text) => this.onPaste.emit(text));
        return true;
      }
    }
    this.onKeyboardEvent.emit(event);
    return event.defaultPrevented;
  }

  readonly #shortcutActions: Record<string, () => void> = {
    clearTerminalBuffer: () => this.clear(),
    copyFromTerminal: () => this.copySelectionToClipboard(),
    pasteToTerminal: () => void this.#pasting.pasteFromClipboard().then((text) => this.onPaste.emit(text)),
    selectAllInTerminal: () => this.selectAll(),
    openTerminalSearch: () => this.onSearchRequest.emit(),
  };

  /** Ctrl+], with which one leaves a console, is no shortcut where "]" is AltGr+9. */
  #tryTypeWithAltGr(event: KeyboardEvent): boolean {
    const sent = event.getModifierState("AltGraph") ? controlCharacterOf(event) : undefined;
    if (!sent) return false;
    event.preventDefault();
    event.stopPropagation();
    this.type(sent);
    return true;
  }

  #tryHandleGlobalShortcut(event: KeyboardEvent): boolean {
    const shortcut = shortcutsBinder.getBoundShortcutFromEvent(event);
    if (!shortcut) return false;
    const action = this.#shortcutActions[shortcut.type];
    if (action) {
      event.preventDefault();
      action();
    } else {
      // Other bound shortcuts run when the key press reaches the window.
      denyBrowser(event);
    }
    this.onGlobalShortcutEvent.emit(shortcut.type);
    return true;
  }

  #tryHandleTerminalShortcut(event: KeyboardEvent): boolean {
    const kind = classifyTerminalKey(event);
    const sent = kind === "backspace" ? this.backspaceCode : (controlCharacterOf(event) ?? altSignOf(event));
    if (!(kind || sent) || (kind === "backspace" && this.options.backspace !== "legacy")) return false;
    event.preventDefault();
    // Typed like any other key, so that it clears a selection, scrolls to the prompt and is broadcast.
    if (sent) this.type(sent);
    if (kind === "zoomIn") this.onZoomIn.emit();
    if (kind === "zoomOut") this.onZoomOut.emit();
    return true;
  }

  /** Ctrl+V normally belongs to the remote, but some users bind it as a shortcut. */
  #isBoundCtrlV(event: KeyboardEvent): boolean {
    const shortcut = shortcutsBinder.getShortcutByCallbackName("pasteToTerminal");
    return getEnvironment().platform !== "mac" && shortcut?.toLowerCase() === "ctrl+v" && isPlainCtrlV(event);
  }
}
