import { setTimeout as delay } from "node:timers/promises";
// Registers the error classes, which would otherwise be lost in decoding.
import "#shared/fido/errors.ts";
import type { FidoSignMessage, SignProgress, SignResult } from "#shared/fido/messages.ts";
import type { Link } from "#shared/link/link.ts";
import type { SecurityKeySigner } from "../ssh/ssh-services.ts";

/** For this long a failure to connect may mean that the process is exiting, so another one is requested. */
const REACHED_WITHIN_MS = 5000;
const ASK_AGAIN_MS = 50;

/** Signs with security keys through the FIDO process, which serves the whole program. */
export class SecurityKeys implements SecurityKeySigner {
  #connectToProcess: () => Promise<Link>;

  /** `connectToProcess` asks for the FIDO process, which starts with the first request, and connects to it. */
  constructor(connectToProcess: () => Promise<Link>) {
    this.#connectToProcess = connectToProcess;
  }

  async fido2Sign(
    info: FidoSignMessage["info"],
    { id, name }: { id: string; name: string },
    onProgress: (name: string | null) => void,
  ): Promise<Uint8Array> {
    const limit = AbortSignal.timeout(REACHED_WITHIN_MS);
    while (true) {
      const link = await this.#connect(limit);
      try {
        const result = await sign(link, { id, name, info }, (progress) =>
          onProgress(progress && progress.id !== id ? progress.name : null),
        );
        if (result) return result.data;
        limit.throwIfAborted();
      } finally {
        link.close();
      }
    }
  }

  async removeSign(id: string): Promise<void> {
    const link = await this.#connect(AbortSignal.timeout(REACHED_WITHIN_MS));
    link.emit("sign.remove", { id });
    link.close();
  }

  async #connect(limit: AbortSignal): Promise<Link> {
    while (true) {
      try {
        return await this.#connectToProcess();
      } catch (error) {
        if (limit.aborted) throw error;
        await delay(ASK_AGAIN_MS);
      }
    }
  }
}

/** Resolves to undefined if the process exited before it took the request. */
function sign(
  link: Link,
  message: FidoSignMessage,
  onProgress: (progress: SignProgress) => void,
): Promise<SignResult | undefined> {
  return new Promise((resolve, reject) => {
    let isTaken = false;
    const stop = link.on<SignProgress>("sign.progress", (progress) => {
      isTaken = true;
      onProgress(progress);
    });
    link.on<SignResult>("resolve", (result) => {
      // Stop listening first, since the next request's progress message follows immediately.
      stop();
      resolve(result);
    });
    link.on("reject", reject);
    void link.closed.then(() => {
      if (isTaken) reject(new Error("The process that signs has ended"));
      else resolve(undefined);
    });
    link.emit("sign", message);
  });
}
