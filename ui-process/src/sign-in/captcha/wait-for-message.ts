/** Waits for the first window message of one of these types that comes from `origin`. */
export function waitForMessage(origin: string, types: readonly string[], timeout: number) {
  const { promise, resolve, reject } = Promise.withResolvers<{ type: string; token?: unknown }>();
  const listen = (event: MessageEvent) => {
    if (event.origin === origin && types.includes(event.data?.type)) resolve(event.data);
  };
  const timer = setTimeout(() => reject(new Error("Timeout")), timeout);
  addEventListener("message", listen);
  const answer = promise.finally(() => {
    clearTimeout(timer);
    removeEventListener("message", listen);
  });
  return { answer, cancel: () => reject(new Error("Cancelled")) };
}
