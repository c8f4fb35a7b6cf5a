import assert from "node:assert/strict";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { checkCloudCredentials, instantCloudsSync, syncGroupWithCloud } from "#shared/actions/clouds.ts";
import { saveGroup } from "#shared/actions/entities.ts";
import { endpoints } from "#shared/endpoints.ts";
import { type AnyCloudConfig, createCloudConfig } from "#shared/records/cloud-config.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { failedSyncWithCloudGroupsSelector } from "#shared/state/clouds.ts";
import {
  CLOUD_REFUSAL,
  CLOUD_SECRET,
  cloudConfigOf,
  cloudKinds,
  ec2Page,
  makeMachines,
  type Reply,
  startCloudServers,
} from "#testing/cloud-servers.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { readAllFiles, temporaryFolder } from "#testing/temporary-folder.ts";
import { startWebServer } from "#testing/web-server.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { serveHostRequests } from "../hosts/host-requests.ts";
import { CloudClient } from "./cloud-client.ts";
import { fetchCloudHosts } from "./cloud-hosts.ts";
import { serveCloudRequests } from "./cloud-requests.ts";

async function startClouds(t: TestContext) {
  const cloud = await startCloudServers(t);
  Object.assign(endpoints.clouds, cloud.addresses);
  return cloud;
}

function withClouds(user: Teammate) {
  const { store } = user;
  user.device.runner.run(serveCloudRequests, user.facade);
  return {
    async addGroup(cloud_config: AnyCloudConfig, fields = {}) {
      const group = new Group({ label: "cloud", cloud_config, ...fields });
      await store.setGroup(group);
      return group;
    },
    pull: (group: Group) => user.ask(syncGroupWithCloud, { group }),
    hostsOf: (group: Group) =>
      user.state.entities.hosts.filter((host) => host.group?.local_id === group.local_id),
    markOf: (group: Group) => failedSyncWithCloudGroupsSelector(user.state).get(group.local_id),
  };
}

test("a group follows the machines of its account", async (t) => {
  const serviceFolder = temporaryFolder(t);
  const cloud = await startClouds(t);
  const user = await Teammate.signUp(t, await startTestCloud(t, serviceFolder), "ann");
  const { addGroup, pull, hostsOf, markOf } = withClouds(user);
  const foreignRequests: unknown[] = [];
  const foreign = await startWebServer(
    t,
    ({ url }, response) => void response.end(String(foreignRequests.push(url))),
  );

  for (const kind of cloudKinds) {
    await t.test(`${kind}: hosts are made, renamed and deleted, and a failure changes none`, async () => {
      Object.assign(cloud, { machines: makeMachines(450), intercept: undefined, nextOrigin: undefined });
      await assert.rejects(user.ask(checkCloudCredentials, cloudConfigOf(kind, "wrong")), {
        message: CLOUD_REFUSAL,
      });
      await user.ask(checkCloudCredentials, cloudConfigOf(kind));
      const group = await addGroup(cloudConfigOf(kind));
      await Promise.all([pull(group), pull(group)]);
      assert.equal(hostsOf(group).length, 450);

      const first = user.store.getHost(hostsOf(group).find(({ label }) => label === "vm-1")!)!;
      await user.store.setHost(
        first.clone({ tags: ["mine"], ssh_config: { ...first.ssh_config, port: 2222 } }),
      );
      await user.store.setHost(new Host({ label: "by hand", address: "a" }, group));
      cloud.machines = [{ id: 1, name: "renamed", address: "203.0.113.1" }, ...makeMachines(450).slice(2)];
      await pull(group);
      const { local_id, address, tags, ssh_config } = hostsOf(group).find(
        ({ label }) => label === "renamed",
      )!;
      assert.deepEqual(
        [local_id, address, tags, ssh_config?.port],
        [first.local_id, "203.0.113.1", ["mine"], 2222],
      );
      const labels = hostsOf(group).map(({ label }) => label);
      assert.deepEqual(
        [labels.length, labels.includes("vm-2"), labels.includes("by hand")],
        [450, false, true],
      );

      const before = user.state.entities.hosts;
      cloud.machines = makeMachines(450).slice(100);
      const failures: [Reply, RegExp][] = [
        [{ status: 403, body: "" }, /status 403/],
        [{ body: "<html><body>Please sign in</body></html>" }, /could not be read/],
        [{ body: {} }, /could not be read/],
        [{ status: 307, headers: { location: foreign }, body: "" }, /another site/],
      ];
      for (const [reply, mark] of failures) {
        cloud.intercept = (page) => (page === 1 ? reply : undefined);
        await pull(group);
        assert.match(markOf(group)!, mark);
      }
      cloud.intercept = undefined;
      if (kind === "azure" || kind === "digitalOcean") {
        cloud.nextOrigin = foreign;
        await pull(group);
        assert.match(markOf(group)!, /another site/);
      }
      assert.equal(user.state.entities.hosts, before);
      assert.deepEqual(foreignRequests, []);

      cloud.machines = [];
      await pull(group);
      assert.deepEqual([hostsOf(group).map(({ label }) => label), markOf(group)], [["by hand"], undefined]);
      await user.store.deleteGroup(group);
    });
  }

  const group = await addGroup(cloudConfigOf("digitalOcean"));
  cloud.machines = makeMachines(2);

  await t.test("a busy cloud is asked three times, and a refusing one once", async () => {
    for (const [statuses, left, hostCount] of [
      [[401, 401], 1, 0],
      [[500, 429, 503, 500], 1, 0],
      [[429, 500], 0, 2],
    ] as const) {
      const waiting = [...statuses];
      cloud.intercept = () => (waiting.length > 0 ? { status: waiting.shift(), body: "" } : undefined);
      await user.ask(instantCloudsSync, undefined);
      assert.deepEqual([waiting.length, hostsOf(group).length], [left, hostCount]);
    }
  });

  await t.test("while the user's rights are unknown, a pull succeeds and changes nothing", async (t) => {
    t.mock.method(user.facade.synchronization, "getVaultRoles", async () => ({ status: "unknown state" }));
    cloud.machines = [];
    await pull(group);
    cloud.machines = makeMachines(2);
    assert.equal(hostsOf(group).length, 2);
  });

  await t.test("the credentials never go to the sync service", async () => {
    await user.sync();
    assert.ok(user.store.getGroup(group)?.id);
    assert.equal(readAllFiles(join(serviceFolder, "cloud")).includes(CLOUD_SECRET), false);
    const second = await Teammate.signIn(
      t,
      { address: user.facade.api.base_url, readMails: () => [] },
      user.email,
    );
    assert.deepEqual([second.store.getHosts().length, second.store.getGroups()[0]?.cloud_config], [2, null]);
  });

  await t.test("a second pull of a group waits for the first", async () => {
    const [asked, held] = [Promise.withResolvers<void>(), Promise.withResolvers<undefined>()];
    let requestCount = 0;
    cloud.intercept = () => {
      asked.resolve();
      return ++requestCount === 1 ? held.promise : undefined;
    };
    const pulls = user.facade.cloudsController.syncNow([group, group]);
    await asked.promise;
    await user.ask(checkCloudCredentials, cloudConfigOf("azure"));
    const countWhileHeld = requestCount;
    held.resolve(undefined);
    await pulls;
    assert.deepEqual([countWhileHeld, requestCount], [2, 3]);
  });

  const interruptions: Record<string, (interrupted: Group) => unknown> = {
    "is deleted": (interrupted) => user.store.deleteGroup(interrupted),
    "gets another account": (interrupted) =>
      user.store.setGroup(interrupted.clone({ cloud_config: cloudConfigOf("ec2") })),
    "loses its user": () => user.facade.api.endSession(),
  };
  for (const [title, interrupt] of Object.entries(interruptions)) {
    await t.test(`a pull writes nothing if its group ${title} meanwhile`, async () => {
      const interrupted = await addGroup(cloudConfigOf("digitalOcean"));
      cloud.intercept = async () => void (await interrupt(interrupted));
      await pull(interrupted);
      assert.equal(user.store.getHosts().length, 2);
    });
  }
});

test("only who may edit a team's group pulls it, and its hosts lie in its vault", async (t) => {
  const cloud = await startClouds(t);
  cloud.machines = makeMachines(1);
  const { owner, add } = await startTeam(t, await startTestCloud(t));
  const viewer = await add("viewer", "Member");
  for (const [user, count] of [
    [viewer, 0],
    [owner, 1],
  ] as const) {
    const { addGroup, pull, hostsOf } = withClouds(user);
    const place = { ...user.inVault("Team"), credentials_mode: "credentials_sharing" };
    const group = await addGroup(cloudConfigOf("digitalOcean"), place);
    await pull(group);
    const places = hostsOf(group).map(({ is_shared, encrypted_with, credentials_mode }) => ({
      is_shared,
      encrypted_with,
      credentials_mode,
    }));
    assert.deepEqual(places, Array(count).fill(place));
  }
});

test("groups are pulled at the start, and those saved with new credentials when the pause has ended", async (t) => {
  const cloud = await startClouds(t);
  cloud.machines = makeMachines(1);
  const user = await Teammate.signUp(t, await startTestCloud(t), "ann");
  await withClouds(user).addGroup(cloudConfigOf("ec2"));
  user.device.runner.run(serveHostRequests, user.store);
  const { cloudsController } = user.facade;
  const pulls = t.mock.method(cloudsController, "syncNow");
  user.device.state.dispatch(setAuthorized(true));
  await user.until(({ entities }) => entities.hosts.length === 1);
  const incomplete = createCloudConfig({ cloudType: "azure" });
  for (const cloud_config of [cloudConfigOf("azure"), incomplete, cloudConfigOf("lightsail")])
    await user.ask(
      saveGroup,
      new Group({ label: cloud_config.isFulfilled() ? "complete" : "incomplete", cloud_config }),
    );
  await user.until(({ entities }) => entities.hosts.length === 3);
  assert.deepEqual(
    pulls.mock.calls.flatMap(({ arguments: [groups] }) => groups.map(({ label }) => label)),
    ["cloud", "complete", "complete"],
  );
});

test("each cloud's machines qualify by its own rules", async (t) => {
  const cloud = await startClouds(t);
  const fetchFrom = async (config: AnyCloudConfig, body: Reply["body"]) => {
    cloud.intercept = () => ({ body });
    const hosts = await fetchCloudHosts(config);
    return hosts?.map(({ cloud_instance_id, label, address, os_name }) => [
      cloud_instance_id,
      label,
      address,
      os_name,
    ]);
  };
  const tag = (key: string, value: string) => `<item><key>${key}</key><value>${value}</value></item>`;
  const instances = ec2Page([
    `<instanceId>a</instanceId><ipAddress>1</ipAddress><tagSet>${tag("Env", "x")}${tag("Title", "007")}${tag("Name", "y")}</tagSet>
     <platform>windows</platform><platformDetails>Red Hat Enterprise Linux</platformDetails>`,
    "<instanceId>stopped</instanceId><privateIpAddress>2</privateIpAddress>",
    "<instanceId>gone</instanceId><ipAddress>3</ipAddress><instanceState><code>48</code></instanceState>",
  ]);
  assert.deepEqual(await fetchFrom(cloudConfigOf("ec2"), instances), [["a", "007", "1", "redhat"]]);
  const byPrivateAddress = createCloudConfig({
    ...cloudConfigOf("ec2"),
    ipAddressType: "private",
  } as AnyCloudConfig);
  assert.deepEqual(await fetchFrom(byPrivateAddress, instances), [["stopped", "", "2", undefined]]);

  const [v4, v6] = [[{ type: "private", ip_address: "4" }], [{ type: "public", ip_address: "6" }]];
  const droplets = [
    { id: 1, status: "active", networks: { v4, v6 }, image: { distribution: "CentOS" } },
    { id: 2, status: "active", networks: { v4 } },
    { id: 3, status: "off", networks: { v6 } },
    { id: 4, status: "active" },
  ];
  assert.deepEqual(await fetchFrom(cloudConfigOf("digitalOcean"), { droplets }), [
    ["1", "", "6", "centos"],
    ["2", "", "4", undefined],
  ]);
  assert.equal(await fetchFrom(cloudConfigOf("azure", ""), {}), undefined);
  await assert.rejects(
    fetchFrom(cloudConfigOf("lightsail"), { instances: [], nextPageToken: "again" }),
    /no end/,
  );
});

test("no secret goes to an address that a field has bent, or into a message", async (t) => {
  await startClouds(t);
  const cases: [kind: (typeof cloudKinds)[number], object, RegExp][] = [
    ["ec2", { region: "evil.example/" }, /A region holds only/],
    ["lightsail", { region: "a.b" }, /A region holds only/],
    ["azure", { tenant_id: "../evil" }, /A tenant ID holds only/],
    ["digitalOcean", { token: `${CLOUD_SECRET}\nx` }, /^CloudSyncError: [\d.:]+ could not be reached\.$/],
  ];
  for (const [kind, fields, message] of cases)
    await assert.rejects(fetchCloudHosts(createCloudConfig({ ...cloudConfigOf(kind), ...fields })), message);
});

test("silence ends a request", async (t) => {
  const address = await startWebServer(t, (_, response) => void response.write("{"));
  const client = new CloudClient({
    config: cloudConfigOf("ec2"),
    address,
    readRefusal: () => ({}),
    silenceMs: 50,
  });
  await assert.rejects(client.send("/", {}), /does not answer/);
});
