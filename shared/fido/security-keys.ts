import type { Link } from "../link/link.ts";
// Registers the error classes, which would otherwise be lost in decoding.
import "./errors.ts";
import type { FidoSignMessage, SignMessage, SignProgress, SignResult } from "./messages.ts";

/** For this long a failure to connect may mean that the process is exiting, so another one is requested. */
const REACHED_WITHIN_MS = 5000;
const ASK_AGAIN_MS = 50;

/** The connection that a signature is for. */
interface Asker {
  id: string;
  name: string;
}

/** Signs with security keys and Windows Hello through the FIDO process, which serves the whole program. */
export class SecurityKeys {
  #connectToProcess: () => Promise<Link>;

  /** `connectToProcess` asks for the FIDO process, which starts with the first request, and connects to it. */
  constructor(connectToProcess: () => Promise<Link>) {
    this.#connectToProcess = connectToProcess;
  }

  fido2Sign(
    info: FidoSignMessage["info"],
    { id, name }: Asker,
    onProgress: (name: string | null) => void,
  ): Promise<Uint8Array> {
    return this.#signAndWait({ id, name, info }, (progress) =>
      onProgress(progress && progress.id !== id ? progress.name : null),
    );
  }

  windowsHelloSign(data: Uint8Array, credentialId: string, { id, name }: Asker): Promise<Uint8Array> {
    return this.#signAndWait({ id, name, data, credentialId }, () => {});
  }

  async removeSign(id: string): Promise<void> {
    const link = await this.connect();
    link.emit("sign.remove", { id });
    link.close();
  }

  /** The process lives at least until the caller closes the link. */
  async connect(limit = AbortSignal.timeout(REACHED_WITHIN_MS)): Promise<Link> {
    while (true) {
      try {
        return await this.#connectToProcess();
      } catch (error) {
        if (limit.aborted) throw error;
        await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS));
      }
    }
  }

  async #signAndWait(
    message: SignMessage,
    onProgress: (progress: SignProgress) => void,
  ): Promise<Uint8Array> {
    const limit = AbortSignal.timeout(REACHED_WITHIN_MS);
    while (true) {
      const link = await this.connect(limit);
      try {
        const result = await sign(link, message, onProgress);
        if (result) return result.data;
        limit.throwIfAborted();
      } finally {
        link.close();
      }
    }
  }
}

/** Resolves to undefined if the process exited before it took the request. */
function sign(
  link: Link,
  message: SignMessage,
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
