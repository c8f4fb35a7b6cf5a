import { setTimeout as wait } from "node:timers/promises";
import type { ZodType } from "zod";
import { failureOf } from "#shared/failure.ts";
import type { CloudConfigFields } from "#shared/records/cloud-config.ts";
import { attempt, valueOr } from "#shared/result.ts";
import { CloudSyncError } from "./cloud-sync-error.ts";

const TRIES = 3;
const FIRST_PAUSE_MS = 250;
const LONGEST_PAUSE_MS = 10_000;
const MOST_REDIRECTS = 5;
const LARGEST_ANSWER_MB = 100;

export interface CloudRequest {
  method?: "POST";
  headers?: Record<string, string>;
  body?: string;
}

interface Answer {
  status: number;
  headers: Headers;
  text: string;
}

export interface CloudService {
  config: CloudConfigFields;
  address: string;
  /** Picks the provider's own words out of the body of a refusal. It may throw for a body of another form. */
  readRefusal(text: string): { message?: string; type?: string };
  silenceMs?: number;
}

/** Speaks to one service of a cloud. Requests carry a secret, so none goes to another origin than the service's. */
export class CloudClient {
  readonly #service: CloudService;

  constructor(service: CloudService) {
    this.#service = service;
  }

  /** `target` is a path below the service's address, or a whole address that the service has named. */
  async send(target: string, request: CloudRequest): Promise<string> {
    const url = target.startsWith("/") ? this.#service.address + target : target;
    for (let tries = 1; ; tries++) {
      const { status, headers, text } = await this.#follow(url, request);
      if (status >= 200 && status < 300) return text;
      if (tries === TRIES || (status !== 429 && status < 500)) throw this.#refusal(status, text);
      const askedMs = Number(headers.get("retry-after")) * 1000;
      await wait(Math.min(askedMs || FIRST_PAUSE_MS * tries, LONGEST_PAUSE_MS));
    }
  }

  async sendForJson<Value>(target: string, request: CloudRequest, schema: ZodType<Value>): Promise<Value> {
    const text = await this.send(target, request);
    return this.read(() => schema.parse(JSON.parse(text)));
  }

  /** An answer of another form, such as a proxy's page, must never pass for an account without machines. */
  read<Value>(readAnswer: () => Value): Value {
    const read = attempt(readAnswer);
    if (read.ok) return read.value;
    throw this.#failure("The cloud's answer could not be read.", "UnexpectedAnswer");
  }

  /** Gathers the items of all pages. `next` is whatever the service needs to be asked for the following page. */
  async readAllPages<Item>(
    readPage: (next: string | undefined) => Promise<{ items: Item[]; next?: string | null }>,
  ): Promise<Item[]> {
    const pages: Item[][] = [];
    const asked = new Set<string>();
    for (let page = await readPage(undefined); ; page = await readPage(page.next!)) {
      pages.push(page.items);
      if (!page.next) return pages.flat();
      if (asked.has(page.next)) throw this.#failure("The cloud's pages have no end.", "UnexpectedAnswer");
      asked.add(page.next);
    }
  }

  async #follow(address: string, request: CloudRequest): Promise<Answer> {
    let url = URL.parse(address);
    for (let redirects = 0; ; redirects++) {
      if (url?.origin !== new URL(this.#service.address).origin)
        throw this.#failure("The cloud's answer leads to another site.", "ForeignOrigin");
      const answer = await this.#exchange(url, request);
      const location = answer.status >= 300 && answer.status < 400 && answer.headers.get("location");
      if (!location || redirects === MOST_REDIRECTS) return answer;
      url = URL.parse(location, url.href);
    }
  }

  async #exchange(url: URL, request: CloudRequest): Promise<Answer> {
    const silence = new AbortController();
    const timer = setTimeout(() => silence.abort(), this.#service.silenceMs ?? 60_000);
    try {
      const { status, headers, body } = await fetch(url, {
        ...request,
        redirect: "manual",
        signal: silence.signal,
      });
      const chunks: Uint8Array[] = [];
      let size = 0;
      for await (const chunk of body ?? []) {
        timer.refresh();
        chunks.push(chunk);
        size += chunk.length;
        if (size > LARGEST_ANSWER_MB * 2 ** 20)
          throw this.#failure("The cloud's answer has no end.", "UnexpectedAnswer");
      }
      return { status, headers, text: Buffer.concat(chunks).toString() };
    } catch (error) {
      if (error instanceof CloudSyncError) throw error;
      if (silence.signal.aborted) throw this.#failure(`${url.host} does not answer.`, "TimeoutError");
      // The error's own message can quote a header, and with it the secret.
      const { code } = failureOf(failureOf(error).cause);
      throw this.#failure(`${url.host} could not be reached${code ? ` (${code})` : ""}.`, "NetworkError");
    } finally {
      clearTimeout(timer);
    }
  }

  #refusal(status: number, text: string): CloudSyncError {
    const { message, type } = valueOr(
      attempt(() => this.#service.readRefusal(text)),
      {},
    );
    const words = typeof message === "string" && message;
    return this.#failure(words || `The cloud has answered with status ${status}.`, type);
  }

  #failure(message: string, type?: string): CloudSyncError {
    return new CloudSyncError(message, this.#service.config, type);
  }
}
