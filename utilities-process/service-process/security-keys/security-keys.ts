import type { FidoSignMessage, SignProgress, SignResult } from "#shared/fido/messages.ts";
import type { Link } from "#shared/link/link.ts";
import type { SecurityKeySigner } from "../ssh/ssh-services.ts";

/** A process that is just ending takes no more clients. The next one that is asked for is another. */
const CONNECT_LIMIT_MS = 5000;
const CONNECT_ATTEMPTS = 3;

/** Has security keys sign in the FIDO process, which serves the whole program. */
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
    const link = await this.#connect();
    try {
      const { data } = await new Promise<SignResult>((resolve, reject) => {
        link.on("resolve", resolve);
        link.on("reject", reject);
        link.on<SignProgress>("sign.progress", (progress) =>
          onProgress(progress && progress.id !== id ? progress.name : null),
        );
        void link.closed.then(() => reject(new Error("The process that signs has ended")));
        link.emit("sign", { id, name, info } satisfies FidoSignMessage);
      });
      return data;
    } finally {
      link.close();
    }
  }

  async removeSign(id: string): Promise<void> {
    const link = await this.#connect();
    link.emit("sign.remove", { id });
    link.close();
  }

  async #connect(): Promise<Link> {
    for (let attempt = 1; ; attempt++) {
      const connecting = this.#connectToProcess();
      try {
        return await Promise.race([connecting, failLate()]);
      } catch (error) {
        connecting.then(
          (link) => link.close(),
          () => {},
        );
        if (attempt === CONNECT_ATTEMPTS) throw error;
      }
    }
  }
}

function failLate(): Promise<never> {
  return new Promise((_, reject) => {
    const error = new Error("The process that signs does not answer");
    setTimeout(reject, CONNECT_LIMIT_MS, error).unref();
  });
}
