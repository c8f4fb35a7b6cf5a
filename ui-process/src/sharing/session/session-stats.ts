/** Figures of one shared session, for analytics. */
export class MultiplayerSessionStats {
  readonly #startedAt = Date.now();
  #totalViewers = 0;
  #peakViewers = 0;
  #receivedCommands = 0;
  currentViewers = 0;

  /** A participant id is used for one join only, so each call is another viewer. */
  addViewer(): void {
    this.#totalViewers++;
    this.#peakViewers = Math.max(this.#peakViewers, ++this.currentViewers);
  }

  removeViewer(): void {
    this.currentViewers--;
  }

  /** Line breaks that follow each other count as one command. */
  increaseReceiverCommands(data: string | Uint8Array): void {
    const text = typeof data === "string" ? data : new TextDecoder().decode(data);
    this.#receivedCommands += text.match(/[\r\n]+/g)?.length ?? 0;
  }

  getAllStats() {
    return {
      duration: Math.floor((Date.now() - this.#startedAt) / 1000),
      totalViewers: this.#totalViewers,
      receivedCommands: this.#receivedCommands,
      peakViewers: this.#peakViewers,
    };
  }
}
