import { useEffect, useState } from "react";

type CopyStatus = "default" | "loading" | "success";

interface CopyTimes {
  loadingMs: number;
  successMs: number;
  /** Runs when the button turns to its success. */
  onLoaded?(): void;
}

/** The cycle that a copy button goes through after a click. */
export function useCopyStatus({
  loadingMs,
  successMs,
  onLoaded,
}: CopyTimes): [CopyStatus, start: () => void] {
  const [status, setStatus] = useState<CopyStatus>("default");
  useEffect(() => {
    if (status === "default") return;
    if (status === "success") onLoaded?.();
    const timer =
      status === "loading"
        ? setTimeout(setStatus, loadingMs, "success")
        : setTimeout(setStatus, successMs, "default");
    return () => clearTimeout(timer);
  }, [status]);
  return [status, () => setStatus("loading")];
}
