/*
 * Runs links through the link handler with a fake dispatch and a fake window lookup, then compares
 * the recorded actions with a table of expected ones. The lookup returns 3, which is why payloads
 * bound to a window carry that id. The last two tests call the parsing helpers directly, one
 * picking a link from program arguments and one reading a port.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Action } from "#shared/actions/create-action.ts";
import { findDeeplinkArgument, parsePort } from "#shared/links/deeplink.ts";
import { tryHandleDeeplink } from "./handle-deeplink.ts";

/**
 * Values are percent-encoded with a plus for a space, so `my+host+100%25` must arrive as `my host
 * 100%` and `a%2Fb%2B%3D` as `a/b+=`.
 */
const invitation = "peerId=p&terminalTitle=my+host+100%25&connectionId=c&version=2.0.0&pwd=a%2Fb%2B%3D";
const openShared = "OPEN_SHARED_HOST_FROM_DEEP_LINK";
const openSsh = "OPEN_SSH_ADDRESS_FROM_DEEP_LINK";
/**
 * Spread ahead of the values a link does carry, so that a later key such as `label` replaces its
 * null here.
 */
const nothingElse = { label: null, username: null, os: null, id: null };

/** Each link, with the type and payload of the action that follows its analytics event, if any. */
const links: [link: string | null, type?: string, payload?: object][] = [
  ["ssh://user@host:2222", openSsh, { windowId: 3, address: "host", port: 2222, username: "user" }],
  ["ssh://a%40b@[::1]:2222", openSsh, { windowId: 3, address: "::1", port: 2222, username: "a@b" }],
  ["ssh://50%25@host", openSsh, { windowId: 3, address: "host", port: 22, username: "50%" }],
  ["ssh://host/path", openSsh, { windowId: 3, address: "host", port: 22, username: null }],
  [
    "vellmar://app/host-sharing#ip=10.0.0.1&port=abc&label=100%25%20up&os=undefined&proxy=true",
    openShared,
    { windowId: 3, address: "10.0.0.1", port: 22, ...nothingElse, label: "100% up" },
  ],
  [
    "vellmar:///host-sharing#ip=h&port=2200&username=a%2540b&id=7",
    openShared,
    { windowId: 3, address: "h", port: 2200, ...nothingElse, username: "a@b", id: "7" },
  ],
  ["vellmar:///host-sharing#port=22"],
  [
    `vellmar://live-terminals#${invitation}`,
    "OPEN_MULTIPLAYER_TERMINAL_FROM_DEEP_LINK",
    {
      windowId: 3,
      connectionOrigin: "Live Terminal Link",
      peerId: "p",
      terminalTitle: "my host 100%",
      connectionId: "c",
      version: "2.0.0",
      password: "a/b+=",
    },
  ],
  ["vellmar://live-terminals#peerId=p"],
  [
    "vellmar://app/continue-sso?email=a%2Bb@c.d&firebaseToken=t&requestId=r",
    "CONTINUE_SSO",
    { email: "a+b@c.d", firebaseToken: "t", requestId: "r" },
  ],
  ["vellmar://app/continue-sso?email=a"],
  ["vellmar://app/continue-enterprise-sso?accessToken=t"],
  ["vellmar://app/keyloom", "OPEN_KEYLOOM_FROM_DEEP_LINK", undefined],
  ["vellmar://app/unknown"],
  ["ssh:host"],
  ["sshfs://host"],
  ["ssh://host%zz"],
  ["http://host"],
  [""],
  [null],
];

test("a link dispatches its action, and an invalid one does nothing", () => {
  for (const [link, type, payload] of links) {
    const actions: Action[] = [];
    // `push` returns the new length instead of the action, hence the cast. The handler ignores
    // what dispatch returns.
    const dispatch = ((action: Action) => actions.push(action)) as never;
    tryHandleDeeplink(link, { dispatch, showLastFocusedWindow: () => 3 });
    // A link such as `continue-sso?email=a` is counted before its missing parameters make it fail,
    // so the analytics event has to be left out before an invalid link can be expected to give an
    // empty list.
    const opened = actions.filter((action) => !action.type.startsWith("@analytics/"));
    assert.deepEqual(
      opened.map((action) => [action.type, action.payload]),
      type ? [[type, payload]] : [],
      String(link),
    );
  }
});

test("without a window a link is dropped, but counted", () => {
  const types: string[] = [];
  const dispatch = (({ type }: Action) => types.push(type)) as never;
  const showLastFocusedWindow = () => {
    throw new Error("There is no primary window.");
  };
  tryHandleDeeplink("ssh://host", { dispatch, showLastFocusedWindow });
  assert.deepEqual(types, ["@analytics/deepLinkHandled"]);
});

test("a single link among the arguments is used, several are ignored", () => {
  const ssh = "ssh://a";
  assert.equal(findDeeplinkArgument(["--flag", ssh, "ssh:b", "http://c"]), ssh);
  assert.equal(findDeeplinkArgument([ssh, "vellmar://b"]), null);
  assert.equal(findDeeplinkArgument(["--flag"]), null);
});

// Text after the digits is cut off, so ` -3x` gives -3, while `x1` and a missing value fall back
// to 22.
test("a port is the number at the start of the text", () => {
  const cases: [string | undefined, number][] = [
    [" -3x", -3],
    ["2222", 2222],
    ["x1", 22],
    [undefined, 22],
  ];
  for (const [text, port] of cases) assert.equal(parsePort(text), port);
});
