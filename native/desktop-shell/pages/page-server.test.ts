import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { get, type IncomingMessage, type OutgoingHttpHeaders } from "node:http";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { HeldServer } from "./held-server.ts";
import { PageServer } from "./page-server.ts";

test("only our own browser's pages get an answer", async (t) => {
  const folder = join(temporaryFolder(t), "pages");
  mkdirSync(folder);
  writeFileSync(join(folder, "page.html"), '<style nonce="__NONCE__"></style>');
  writeFileSync(join(folder, "clip.mp4"), "0123456789");
  writeFileSync(join(folder, "..", "secret.html"), "secret");
  const server = new PageServer(await HeldServer.listen(), async () => folder);
  t.after(() => server.close());
  const connected: string[] = [];
  server.onConnection("link", (name) => connected.push(name));

  const { name, value } = server.cookie as { name: string; value: string };
  const cookie = `${name}=${value}`;
  const { host, port, origin } = new URL(server.origin);
  const ask = async (path: string, headers: OutgoingHttpHeaders) => {
    const request = get({ port, path, headers });
    const [response] = (await Promise.race([once(request, "response"), once(request, "upgrade")])) as [
      IncomingMessage,
    ];
    return response;
  };
  const upgrade = {
    connection: "Upgrade",
    upgrade: "websocket",
    "sec-websocket-version": "13",
    "sec-websocket-key": "dGhlIHNhbXBsZSBub25jZQ==",
  };

  const cases: [what: string, status: number, path: string, headers: OutgoingHttpHeaders][] = [
    ["our page", 200, "/page.html", { host, cookie }],
    ["a part of a video", 206, "/clip.mp4", { host, cookie, range: "bytes=4-" }],
    ["a part beyond its end", 416, "/clip.mp4", { host, cookie, range: "bytes=10-" }],
    ["no key", 403, "/page.html", { host }],
    ["a wrong key", 403, "/page.html", { host, cookie: `${name}=${"x".repeat(value.length)}` }],
    ["the address instead of the name", 403, "/page.html", { host: `127.0.0.1:${port}`, cookie }],
    ["another site's page", 403, "/page.html", { host, cookie, origin: "http://evil.example" }],
    ["a file outside the pages", 404, "/%2e%2e/secret.html", { host, cookie }],
    ["our page's connection", 101, "/link/3", { ...upgrade, host, cookie, origin }],
    ["a connection without the key", 403, "/link/3", { ...upgrade, host, origin }],
    [
      "another site's connection",
      403,
      "/link/3",
      { ...upgrade, host, cookie, origin: "http://evil.example" },
    ],
    ["a connection from no page", 403, "/link/3", { ...upgrade, host, cookie }],
    ["a connection to nothing", 403, "/other/3", { ...upgrade, host, cookie, origin }],
  ];
  for (const [what, status, path, headers] of cases) {
    const response = await ask(path, headers);
    assert.equal(response.statusCode, status, what);
    response.destroy();
  }
  assert.deepEqual(connected, ["3"]);

  const page = await ask("/page.html", { host, cookie });
  const nonce = /nonce="(.+)"/.exec(await text(page))![1];
  assert.ok(page.headers["content-security-policy"]!.includes(`'nonce-${nonce}'`));
  assert.equal(page.headers["permissions-policy"], "microphone=()");
});

test("the first page is served without the key, whoever asked before, until the key is seen", async (t) => {
  const folder = temporaryFolder(t);
  writeFileSync(join(folder, "page.html"), "page");
  const server = new PageServer(await HeldServer.listen(), async () => folder);
  t.after(() => server.close());
  const { host, port } = new URL(server.origin);
  const keyGiven = Promise.withResolvers<void>();
  server.admitFirstVisit(keyGiven.promise);
  const visit = async (path: string, headers = {}) =>
    (await once(get({ port, path, headers: { host, ...headers } }), "response"))[0] as IncomingMessage;
  const [stranger, browser] = [visit("/page.html"), visit("/page.html?id=3")];
  assert.equal((await visit("/page.js")).statusCode, 403);
  keyGiven.resolve();
  await stranger;
  assert.equal(await text(await browser), "page");

  const { name, value } = server.cookie as { name: string; value: string };
  await visit("/page.js", { cookie: `${name}=${value}` });
  assert.equal((await visit("/page.html")).statusCode, 403);
});
