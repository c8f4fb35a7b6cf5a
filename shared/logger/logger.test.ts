/*
 * Checks what reaches a crash report when a failure is logged. Most tests build a logger on a
 * fresh backend whose target collects reports in an array, log something, and read the array
 * straight away. A table of failures yields one generated test per entry for naming and masking;
 * the other tests cover ignored failures, context, storage with delivery, and recorded requests.
 * The last test works on the process-wide `crashReporting` and changes `endpoints.cloudService`
 * without restoring it, so it leaves state behind.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import { createServer, get, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { type TestContext, test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { endpoints } from "../endpoints.ts";
import {
  DialogAlreadyOpened,
  HttpError,
  SafeToLogError,
  SyncTransportError,
  UserCancelDialogueError,
} from "../errors.ts";
import { keepCrashReportsIn } from "../node/keep-crash-reports.ts";
import { recordRequests } from "../node/record-requests.ts";
import { type CrashReport, CrashReporting, shortenFileName } from "./crash-reporting.ts";
import { crashReporting, makeLogger } from "./logger.ts";

/**
 * Each call makes its own backend, so breadcrumbs, tags and the user of one test cannot show up in
 * another. Callers read `reports` right after logging, which relies on the target being called
 * synchronously.
 */
function startLogger() {
  const reports: CrashReport[] = [];
  const reporting = new CrashReporting();
  reporting.start((report) => void reports.push(report), "main");
  return { logger: makeLogger(reporting), reports };
}

async function startServer(test: TestContext, answer: RequestListener): Promise<string> {
  const server = createServer(answer).listen(0, "127.0.0.1");
  await once(server, "listening");
  // `fetch` keeps connections open for reuse, and an open connection holds the server back from
  // closing, so they are ended as well.
  test.after(() => server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/**
 * `message` is given only where the failure's own text is added to the logged one; otherwise
 * "Failed" is expected. `fields` stays out when the failure is not an object and so has nothing to
 * list.
 */
interface Reported {
  failure: unknown;
  name: string;
  message?: string;
  fields?: object;
}

/**
 * Texts become "[String]" and nested objects "[Object]", while numbers and booleans stay. `code`
 * and `name` stay readable too, so the system error shows "EACCES" but not its path.
 * `SafeToLogError` is exempt from masking, hence the readable `vault`, whereas
 * `SyncTransportError` shows its message but still masks `requestId`.
 */
const reported: Record<string, Reported> = {
  "a failure of the server lacks its texts": {
    failure: new HttpError({ status: 401, statusText: "for ana", responseJSON: { token: "t" } }),
    name: "HttpError",
    fields: {
      status: 401,
      statusText: "[String]",
      responseJSON: "[Object]",
      name: "HttpError",
      ignorable: false,
    },
  },
  "a failure of the sync socket has its own message": {
    failure: new SyncTransportError({ message: "late", requestId: "r" }),
    name: "SyncTransportError",
    message: "Failed:\nlate",
    fields: {
      status: 500,
      statusText: "[String]",
      name: "SyncTransportError",
      ignorable: false,
      safeToLog: true,
      requestId: "[String]",
    },
  },
  "an error of the system keeps its code": {
    failure: Object.assign(new Error("no /home/ana"), { path: "/home/ana", code: "EACCES", errno: -13 }),
    name: "Error",
    fields: { path: "[String]", code: "EACCES", errno: -13 },
  },
  "an error that is safe to log is there in full": {
    failure: Object.assign(new SafeToLogError("Key pair is not stored"), { vault: "v" }),
    name: "SafeToLogError",
    message: "Failed:\nKey pair is not stored",
    fields: { name: "SafeToLogError", safeToLog: true, vault: "v" },
  },
  "a record keeps its message": {
    failure: { message: "m", user: "ana" },
    name: "Object, Object",
    fields: { message: "m", user: "[String]" },
  },
  "a text is known by its kind": { failure: "ana's password", name: "String" },
};

for (const [title, { failure, name, message = "Failed", fields }] of Object.entries(reported)) {
  test(`a report says what failed, but contains no user data: ${title}`, () => {
    const { logger, reports } = startLogger();
    logger.exception("Failed", failure);
    // A report's message is the text, then ", error: ", then the fields as JSON. For the failure
    // that is a string, "Failed, error: " splits into "Failed" and "", and the empty part is
    // compared as undefined.
    const [told, described] = reports[0]!.message.split(", error: ");
    assert.deepEqual([reports[0]!.name, told], [name, message]);
    assert.deepEqual(described ? JSON.parse(described) : undefined, fields);
  });
}

test("what a user has cancelled is not reported, nor a service that cannot be reached", () => {
  const { logger, reports } = startLogger();
  // This is a plain `Error`, so `instanceof` could not recognise it. Only the beginning of its
  // stack tells what it was.
  const rebuilt = Object.assign(new Error("x"), { stack: "DialogAlreadyOpened: x\n" });
  // The `SafeToLogError` would be reported on its own; it is ignored because its cause is an
  // aborted connection.
  const ignored = [
    new UserCancelDialogueError(),
    new DialogAlreadyOpened(),
    HttpError.connectionAborted(),
    new SafeToLogError("Failed to fetch vault keys", { cause: HttpError.connectionAborted() }),
    rebuilt,
  ];
  for (const failure of ignored) logger.exception("Failed", failure);
  // A null failure is not ignorable, so it gives the only report. Its zero breadcrumbs show that
  // the ignored failures did not even leave a note.
  logger.exception("Counts", null);
  assert.deepEqual(
    reports.map(({ breadcrumbs }) => breadcrumbs.length),
    [0],
  );
});

test("a report carries the last notes, the user, and the step in which it failed", async () => {
  const { logger, reports } = startLogger();
  // Only the newest 100 breadcrumbs are kept: of notes 0 to 149, the first 50 drop out and "note
  // 50" becomes the oldest.
  for (let index = 0; index < 150; index++) logger.info(`note ${index}`);
  logger.setUser({ id: "7" });
  logger.setTag("installSource", "Website");
  // Two calls, because crypto fields are merged: the second must not remove `initial`.
  logger.setCryptoContext({ initial: true });
  logger.setCryptoContext({ localKeyVault: "keychain" });
  const result = logger.withEncryptionLogin("local", "hosts", () => {
    // The message's second line is shaped like a stack frame. Since a stack's text begins with the
    // message, "beach" would pass for a function name if the message were not cut out first.
    logger.exception("Inside", new Error("secret\n    at beach (a.js:1:2)"), {
      level: "warning",
      extra: { count: 1 },
    });
    return "done";
  });
  logger.exception("Outside", new Error());

  assert.equal(result, "done");
  const [inside, outside] = reports as [CrashReport, CrashReport];
  assert.equal(inside.breadcrumbs.length, 100);
  assert.equal(inside.breadcrumbs[0]!.message, "note 50");
  // A failure becomes a breadcrumb only after its own report has been captured, so "Inside"
  // appears in the report that follows it.
  assert.equal(outside.breadcrumbs.at(-1)!.message, "Error: Inside, error: {}");
  assert.deepEqual(inside.extra, { collection: "hosts", encryption_login: "local", count: 1 });
  // The collection and the step are gone again once `withEncryptionLogin` has returned.
  assert.deepEqual(outside.extra, {});
  assert.deepEqual(inside.contexts, { crypto: { initial: true, localKeyVault: "keychain" } });
  assert.deepEqual(
    [inside.level, inside.user, inside.tags.installSource],
    ["warning", { id: "7" }, "Website"],
  );
  assert.equal(inside.stack[0]!.file, "app:///logger.test.ts");
  assert.ok(!JSON.stringify(inside).includes("secret") && !JSON.stringify(inside).includes("beach"));
});

test("file names lose their folders", () => {
  // Covers a Windows path, a relative one, a file URL and a bare name, which has no folder to lose
  // but still gets the prefix.
  for (const name of ["C:\\Users\\ana\\main.js", "users\\main.js", "file:///home/ana/main.js", "main.js"]) {
    assert.equal(shortenFileName(name), "app:///main.js");
  }
});

test("reports are stored whatever fields they have, and only deleted once they have been delivered", async (t) => {
  const folder = temporaryFolder(t);
  // While this is false the service answers 503, which counts as undelivered, so the report's file
  // must stay.
  let isOpen = false;
  const arrived: CrashReport[] = [];
  const service = await startServer(t, async (request, response) => {
    const report = JSON.parse(Buffer.concat(await request.toArray()).toString());
    if (isOpen) arrived.push(report);
    response.writeHead(isOpen ? 200 : 503).end();
  });
  const reporting = new CrashReporting();
  reporting.start(keepCrashReportsIn(folder, service));
  const logger = makeLogger(reporting);

  // `JSON.stringify` throws on a big integer and on a cycle. The same object also appears twice
  // side by side, which is no cycle, so `again` must be written out like `circle`.
  const circle: Record<string, unknown> = { big: 1n };
  circle.self = circle;
  logger.exception("First", new Error(), { extra: { circle, again: circle } });
  // Storing is asynchronous; without this wait the folder could still be empty when it is read.
  await logger.flush(5000);
  const [file] = readdirSync(folder);
  const { extra, release, environment } = JSON.parse(readFileSync(`${folder}/${file}`, "utf8"));
  assert.deepEqual(extra, {
    circle: { big: "1", self: "[Circular]" },
    again: { big: "1", self: "[Circular]" },
  });
  assert.match(release, /^Vellmar@\d+\.\d+\.\d+$/);
  assert.equal(environment, "production");

  // Nothing resends the first report by itself. Storing the second one triggers sending of all
  // kept files, oldest first, which gives the order expected below.
  isOpen = true;
  logger.exception("Second", new Error());
  await logger.flush(5000);
  assert.deepEqual(readdirSync(folder), []);
  assert.deepEqual(
    arrived.map(({ message }) => message),
    ["First, error: {}", "Second, error: {}"],
  );
});

test("responses of the cloud service are logged without their parameters, others not at all", async (t) => {
  const cloud = await startServer(t, (_, response) => response.end());
  const other = await startServer(t, (_, response) => response.end());
  endpoints.cloudService = cloud;
  recordRequests();
  await fetch(`${other}/page?token=t`).then((response) => response.text());
  await fetch(`${cloud}/api/v4?token=t`).then((response) => response.text());
  // Requests through `node:http` must be noted as well as those through `fetch`, so one is made
  // each way.
  const [response] = await once(get(`${cloud}/sync?token=t`), "response");
  await once(response.resume(), "end");

  const reports: CrashReport[] = [];
  // The target is set only after the requests, so this also shows that breadcrumbs gather before
  // reporting has started.
  t.after(crashReporting.start((report) => void reports.push(report)));
  crashReporting.capture(new Error());
  const notes = reports[0]!.breadcrumbs.map(({ data }) => data);
  // The request to the other server is absent, and `?token=t` is cut from both addresses.
  assert.deepEqual(notes, [
    { method: "GET", url: `${cloud}/api/v4`, status: 200 },
    { method: "GET", url: `${cloud}/sync`, status: 200 },
  ]);
});
