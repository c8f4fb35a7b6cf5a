import type { ProgressReport } from "#shared/files/transfer.ts";
import { throttle } from "#shared/throttle.ts";
import { ThroughputMeter } from "./throughput-meter.ts";

const REPORT_EVERY_MS = 1000;

/** Turns moved bytes into a report each second, however small the blocks and the files are. */
export class TransferProgress {
  length: number;
  transferredLength = 0;
  transferSpeed = 0;
  #throughput = new ThroughputMeter();
  #report: ReturnType<typeof throttle<[]>>;
  #watch: NodeJS.Timeout | undefined;

  constructor(length: number, onProgress: (report: ProgressReport) => void) {
    this.length = length;
    this.#report = throttle(() => onProgress(this.#makeReport()), REPORT_EVERY_MS);
  }

  transferred(bytes: number): void {
    this.transferredLength += bytes;
    this.transferSpeed = this.#throughput.add(bytes);
    this.#report();
  }

  setTransferredLength(bytes: number): void {
    this.transferredLength = bytes;
  }

  /** Reports also while nothing moves, so that the speed does not stay what it was. */
  watch(): void {
    this.#watch = setInterval(() => this.transferred(0), REPORT_EVERY_MS).unref();
  }

  rest(): void {
    clearInterval(this.#watch);
  }

  dispose(): void {
    this.rest();
    this.#report.cancel();
  }

  #makeReport(): ProgressReport {
    const { length, transferredLength: transferred, transferSpeed: speed } = this;
    // A file can have grown since it was listed.
    const left = Math.max(length - transferred, 0);
    return {
      percentage: left === 0 ? 100 : Math.round((transferred / length) * 100),
      transferred,
      length,
      remaining: speed > 0 ? Math.round((left / speed) * 1000) : null,
      speed,
    };
  }
}
