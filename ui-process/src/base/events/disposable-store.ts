interface WithDispose {
  dispose(): void;
}

/** Anything that can be released, in the various forms that libraries use. */
type Releasable = WithDispose | { unsubscribe(): void } | { close(): void } | (() => void);

function convertToDisposable(item: Releasable): WithDispose {
  if ("dispose" in item) return item;
  const release =
    typeof item === "function" ? item : "unsubscribe" in item ? () => item.unsubscribe() : () => item.close();
  let isReleased = false;
  return {
    dispose() {
      if (isReleased) return;
      isReleased = true;
      release();
    },
  };
}

/** What its owner has subscribed, opened or started, to be released all at once. */
export class DisposableStore implements Disposable {
  readonly tracked: WithDispose[] = [];
  isDisposed = false;

  add(item: Releasable): this {
    if (this.isDisposed) throw new Error("Cannot add new disposable. Store instance has been disposed");
    this.tracked.push(convertToDisposable(item));
    return this;
  }

  /** Releases the items in the order in which they were added. */
  dispose(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    for (const item of this.tracked.splice(0)) item.dispose();
  }

  [Symbol.dispose](): void {
    this.dispose();
  }
}
