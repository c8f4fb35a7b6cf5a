import { spawn } from "node:child_process";
import {
  createCipheriv,
  createECDH,
  createHash,
  createHmac,
  generateKeyPairSync,
  type KeyObject,
  randomBytes,
  sign,
} from "node:crypto";
import { EventEmitter, once } from "node:events";
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import { decode, encode } from "cborg";
import { pack } from "#native/libvellmar/wire-format.ts";
import { endWithTests } from "./end-with-tests.ts";
import { temporaryFolder } from "./temporary-folder.ts";

type Fields = Map<number | string, never>;
type Answer = Map<number, unknown> | number;

const REPORT_BYTES = 64;
const hid = { u2f: 0x83, init: 0x86, cbor: 0x90, cancel: 0x91 };
const failures = {
  command: 0x01,
  cancelled: 0x2d,
  noCredentials: 0x2e,
  pin: 0x31,
  pinBlocked: 0x32,
  pinAuth: 0x33,
  pinRequired: 0x36,
};
const [TOUCHED, VERIFIED, HAS_CREDENTIAL] = [0x01, 0x04, 0x40];
const U2F_IS_IT_YOURS = 7;
const u2fAnswers = {
  done: Buffer.of(0x90, 0),
  needsTouch: Buffer.of(0x69, 0x85),
  notMine: Buffer.of(0x6a, 0x80),
};
const PIN_ATTEMPTS = 8;
const NO_AAGUID = Buffer.alloc(16);

const sha256 = (value: string | Uint8Array) => createHash("sha256").update(value).digest();
const fields = (...entries: [number, unknown][]) => new Map(entries);
const coseKey = (algorithm: number, x: Uint8Array, y: Uint8Array) =>
  fields([1, 2], [3, algorithm], [-1, 1], [-2, x], [-3, y]);

/**
 * A security key that the real libfido2 talks to, through a pseudo-terminal. The test holds its plug, its PIN and the
 * finger. Give its path to the program in `VELLMAR_FIDO_DEVICES`.
 */
export class SoftwareFidoDevice {
  readonly path: string;
  /** Whether it signs as old keys do, which know nothing but U2F. Its credentials have to be made before. */
  isOld = false;
  #pin: string | undefined;
  #hidesCredentials: boolean;
  #pinAttempts = PIN_ATTEMPTS;
  #pinToken = randomBytes(32);
  #agreement = createECDH("prime256v1");
  #credentials = new Map<string, KeyObject>();
  #counter = 0;
  #cable: ReturnType<typeof spawn> | undefined;
  #finger: PromiseWithResolvers<boolean> | undefined;
  #events = new EventEmitter();

  /** With `hidesCredentials`, it denies holding a credential until it gets its PIN, as many real ones do. */
  constructor(
    test: Pick<TestContext, "after">,
    { pin, hidesCredentials = false }: { pin?: string; hidesCredentials?: boolean } = {},
  ) {
    this.path = join(temporaryFolder(test), "Test-Key");
    this.#pin = pin;
    this.#hidesCredentials = hidesCredentials;
    this.#agreement.generateKeys();
    test.after(() => this.unplug());
  }

  async plugIn(): Promise<void> {
    const cable = endWithTests(spawn("socat", [`pty,raw,echo=0,link=${this.path}`, "STDIO"]));
    this.#cable = cable;
    cable.stdin.on("error", () => {});
    readMessages(cable.stdout, async (channel, command, data) => {
      const answer = await this.#answer(command, data);
      if (answer) cable.stdin.write(toReports(channel, command, answer));
    });
    while (!existsSync(this.path)) await delay(10);
  }

  async unplug(): Promise<void> {
    const cable = this.#cable;
    this.#cable = undefined;
    if (!cable?.kill()) return;
    await once(cable, "exit");
    this.#endWait(false);
  }

  /** Resolves when the device waits for a finger, or when it has stopped waiting. */
  async untilBlinking(isBlinking = true): Promise<void> {
    while ((this.#finger !== undefined) !== isBlinking) await once(this.#events, "change");
  }

  /** Waits until the device blinks, and touches it. */
  async touch(): Promise<void> {
    await this.untilBlinking();
    this.#endWait(true);
  }

  #waitForFinger(): Promise<boolean> {
    this.#finger = Promise.withResolvers();
    this.#events.emit("change");
    return this.#finger.promise;
  }

  #endWait(isTouched: boolean): void {
    this.#finger?.resolve(isTouched);
    this.#finger = undefined;
    this.#events.emit("change");
  }

  async #answer(command: number, data: Buffer): Promise<Buffer | undefined> {
    if (command === hid.cancel) return void this.#endWait(false);
    // The nonce, a channel, the versions, and "speaks CBOR and nothing older", or "speaks only U2F".
    const abilities = this.isOld ? 0 : 0x0c;
    if (command === hid.init) return Buffer.concat([data, Buffer.of(0, 0, 0, 1, 2, 1, 0, 0, abilities)]);
    if (command === hid.u2f) return this.#signWithU2f(data[2]!, data.subarray(7));
    const request: Fields = data.length > 1 ? decode(data.subarray(1), { useMaps: true }) : new Map();
    const operations: Record<number, () => Answer | Promise<Answer>> = {
      1: () => this.#makeCredential(request),
      2: () => this.#getAssertion(request),
      4: () =>
        fields([1, ["FIDO_2_0"]], [3, NO_AAGUID], [4, { clientPin: this.#pin !== undefined }], [6, [1]]),
      6: () => this.#clientPin(request),
    };
    const answer = (await operations[data[0]!]?.()) ?? failures.command;
    return typeof answer === "number" ? Buffer.of(answer) : Buffer.concat([Buffer.of(0), encode(answer)]);
  }

  async #makeCredential(request: Fields): Promise<Answer> {
    const [challenge, party, pinAuth] = [request.get(1)!, request.get(2)! as Fields, request.get(8)];
    if (this.#pin && !pinAuth) return failures.pinRequired;
    // This request makes nothing. It only asks whether the user touches this device.
    if (pinAuth && (pinAuth as Uint8Array).length === 0) {
      return (await this.#waitForFinger()) ? failures.pin : failures.cancelled;
    }
    if (pinAuth && !this.#isUnlocked(challenge, pinAuth)) return failures.pinAuth;
    if (!(await this.#waitForFinger())) return failures.cancelled;
    const { privateKey, publicKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
    const id = randomBytes(32);
    this.#credentials.set(id.toString("hex"), privateKey);
    const point = publicKey.export({ type: "spki", format: "der" }).subarray(-64);
    const state = Buffer.concat([
      this.#describe(party.get("id")!, TOUCHED | HAS_CREDENTIAL | (pinAuth ? VERIFIED : 0)),
      NO_AAGUID,
      Buffer.of(0, id.length),
      id,
      encode(coseKey(-7, point.subarray(0, 32), point.subarray(32))),
    ]);
    const sig = sign("sha256", Buffer.concat([state, challenge]), privateKey);
    return fields([1, "packed"], [2, state], [3, { alg: -7, sig }]);
  }

  async #getAssertion(request: Fields): Promise<Answer> {
    const [challenge, pinAuth] = [request.get(2)!, request.get(6)];
    const [credential] = request.get(3)! as Fields[];
    const key = this.#credentials.get(Buffer.from(credential!.get("id")! as Uint8Array).toString("hex"));
    if (!key || (this.#hidesCredentials && !pinAuth)) return failures.noCredentials;
    if (pinAuth && !this.#isUnlocked(challenge, pinAuth)) return failures.pinAuth;
    const needsTouch = (request.get(5) as Fields | undefined)?.get("up") ?? true;
    if (needsTouch && !(await this.#waitForFinger())) return failures.cancelled;
    const state = this.#describe(request.get(1)!, (needsTouch ? TOUCHED : 0) | (pinAuth ? VERIFIED : 0));
    return fields([1, credential], [2, state], [3, sign("sha256", Buffer.concat([state, challenge]), key)]);
  }

  async #signWithU2f(mode: number, request: Buffer): Promise<Buffer> {
    const [challenge, application, id] = [
      request.subarray(0, 32),
      request.subarray(32, 64),
      request.subarray(65, 97),
    ];
    const key = this.#credentials.get(id.toString("hex"));
    if (!key) return u2fAnswers.notMine;
    if (mode === U2F_IS_IT_YOURS || !(await this.#waitForFinger())) return u2fAnswers.needsTouch;
    const state = Buffer.concat([Buffer.of(TOUCHED), pack(++this.#counter)]);
    const signature = sign("sha256", Buffer.concat([application, state, challenge]), key);
    return Buffer.concat([state, signature, u2fAnswers.done]);
  }

  /** Protocol 1: the tries that are left, the device's half of the key agreement, or a token for the right PIN. */
  #clientPin(request: Fields): Answer {
    const step: number = request.get(2)!;
    if (step === 1) return fields([3, this.#pinAttempts]);
    const point = this.#agreement.getPublicKey();
    if (step === 2) return fields([1, coseKey(-25, point.subarray(1, 33), point.subarray(33))]);
    if (this.#pinAttempts === 0) return failures.pinBlocked;
    const theirs: Fields = request.get(3)!;
    const secret = sha256(
      this.#agreement.computeSecret(Buffer.concat([Buffer.of(4), theirs.get(-2)!, theirs.get(-3)!])),
    );
    const encrypt = (bytes: Buffer) =>
      createCipheriv("aes-256-cbc", secret, Buffer.alloc(16)).setAutoPadding(false).update(bytes);
    if (!encrypt(sha256(this.#pin ?? "").subarray(0, 16)).equals(request.get(6)!)) {
      this.#pinAttempts--;
      return failures.pin;
    }
    this.#pinAttempts = PIN_ATTEMPTS;
    return fields([2, encrypt(this.#pinToken)]);
  }

  #isUnlocked(challenge: Uint8Array, pinAuth: Uint8Array): boolean {
    return createHmac("sha256", this.#pinToken).update(challenge).digest().subarray(0, 16).equals(pinAuth);
  }

  #describe(application: string, flags: number): Buffer {
    return Buffer.concat([sha256(application), Buffer.of(flags), pack(++this.#counter)]);
  }
}

/** Joins the reports of each message. Every report comes behind one byte with its number, which is 0. */
function readMessages(
  input: NodeJS.ReadableStream,
  take: (channel: Buffer, command: number, data: Buffer) => void,
): void {
  let unread = Buffer.alloc(0);
  let first = Buffer.alloc(0);
  let data = Buffer.alloc(0);
  input.on("data", (bytes: Buffer) => {
    for (
      unread = Buffer.concat([unread, bytes]);
      unread.length > REPORT_BYTES;
      unread = unread.subarray(REPORT_BYTES + 1)
    ) {
      const report = unread.subarray(1, REPORT_BYTES + 1);
      const isFirst = report[4]! >= 0x80;
      if (isFirst) first = report;
      data = isFirst ? report.subarray(7) : Buffer.concat([data, report.subarray(5)]);
      const length = first.readUInt16BE(5);
      if (data.length >= length) take(first.subarray(0, 4), first[4]!, data.subarray(0, length));
    }
  });
}

function toReports(channel: Buffer, command: number, data: Buffer): Buffer {
  const report = (...parts: Buffer[]) => Buffer.concat([channel, ...parts], REPORT_BYTES);
  const reports = [report(Buffer.of(command, data.length >> 8, data.length & 0xff), data)];
  for (let at = REPORT_BYTES - 7; at < data.length; at += REPORT_BYTES - 5) {
    reports.push(report(Buffer.of(reports.length - 1), data.subarray(at)));
  }
  return Buffer.concat(reports);
}
