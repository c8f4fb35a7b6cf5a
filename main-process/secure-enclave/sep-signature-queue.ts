import type { SignatureRequest } from "#shared/secure-enclave/secure-enclave-operations.ts";

type Sign = (request: SignatureRequest) => Promise<Uint8Array>;

interface Task {
  request: SignatureRequest;
  isCancelled: boolean;
  signature: PromiseWithResolvers<Uint8Array>;
}

/** Signs one request at a time, in order of arrival, because the system shows only one fingerprint prompt at once. */
export class SepSignatureQueue {
  #sign: Sign;
  #tasks: Task[] = [];
  #isExecuting = false;

  constructor(sign: Sign) {
    this.#sign = sign;
  }

  add(request: SignatureRequest): Promise<Uint8Array> {
    const signature = Promise.withResolvers<Uint8Array>();
    this.#tasks.push({ request, isCancelled: false, signature });
    void this.#maybeExecute();
    return signature.promise;
  }

  /** Returns false for the request that is being signed, since the user already sees the system's prompt. */
  cancel(requestId: string): boolean {
    const task = this.#tasks.find(({ request }) => request.request_id === requestId);
    if (task) task.isCancelled = true;
    return task !== undefined;
  }

  async #maybeExecute(): Promise<void> {
    if (this.#isExecuting) return;
    this.#isExecuting = true;
    for (let task = this.#tasks.shift(); task; task = this.#tasks.shift()) await this.#execute(task);
    this.#isExecuting = false;
  }

  async #execute({ request, isCancelled, signature }: Task): Promise<void> {
    try {
      if (isCancelled) throw new Error("Cancelled");
      signature.resolve(await this.#sign(request));
    } catch (error) {
      signature.reject(error);
    }
  }
}
