/*
 * Drives one helper through two attempts on a mocked clock, then checks when events leave, in
 * which order, and that the host's password is in none of them.
 */
import assert from "node:assert/strict";
import { mock, test } from "node:test";
import { useTestEnvironment } from "#testing/environment.ts";
import { AnalyticsConnectionHelper } from "./analytics-connection-helper.ts";
import { Connection } from "./connection.ts";

test("a connection's events are sent in order, a second apart, and an attempt fails at most once", (t) => {
  useTestEnvironment(t);
  // `Date` is mocked along with `setTimeout` because the helper computes its waits from
  // `Date.now()`; both have to advance together.
  mock.timers.enable({ apis: ["setTimeout", "Date"] });
  t.after(() => mock.timers.reset());
  const sent: string[] = [];
  const host = {
    address: "example.org",
    ssh_config: { identity: { username: "ada", password: "typed secret" } },
  };
  const connection = new Connection({ protocol: "ssh", host });
  const helper = new AnalyticsConnectionHelper(
    {
      dispatch: (action) => sent.push(JSON.stringify(action)),
      type: "SSH",
      host: connection.host,
      teamStatus: { isTeam: false, isOwner: false },
    },
    connection,
  );
  helper.connectionInitiated({ connectionOrigin: "Test" });
  helper.connectionFailed({ failureReason: "Canceled" });
  helper.connectionFailed({ failureReason: "Canceled" });
  helper.connectionInitiated({ connectionOrigin: "Test" });
  helper.connectionEstablished();
  helper.connectionFailed({ failureReason: "Canceled" });
  const counts = [sent.length];
  for (const ms of [999, 1, 1000, 1000, 5000]) {
    mock.timers.tick(ms);
    counts.push(sent.length);
  }
  // Six calls give four events: the second and the last failure come after their attempt was
  // decided. The first event leaves at once, the others after 1000, 2000 and 3000 ms, so 999 ms
  // changes nothing and 1 ms more releases the second.
  assert.deepEqual(counts, [1, 1, 2, 3, 4, 4]);
  const names = sent.map((action) => /connection(?:Initiated|Failed|Established)/.exec(action)?.[0]);
  assert.deepEqual(names, [
    "connectionInitiated",
    "connectionFailed",
    "connectionInitiated",
    "connectionEstablished",
  ]);
  assert.ok(!sent.join().includes("typed secret"));
});
