// Judges how fast an edit reaches a teammate, and the service's memory, by ratios within one run: node bench/team.ts
import { once } from "node:events";
import { WebSocket } from "ws";
import { ApiEndpoints } from "#shared/cloud/api-endpoints.ts";
import { presenceChannelName } from "#shared/cloud/realtime.ts";
import { Host } from "#shared/records/host.ts";
import { sync } from "#shared/state/sync.ts";
import { startTeam, type Teammate } from "#testing/team.ts";
import { BenchService } from "./support/bench-service.ts";
import { compare, judge } from "./support/judge.ts";

const ROUNDS = 31;
const EARLY_CONNECTIONS = 1000;
const CONNECTIONS = 10_000;
const AT_ONCE = 50;

const cleanUps: (() => unknown)[] = [];
const run = { after: (cleanUp: () => unknown) => void cleanUps.push(cleanUp) };

/** An owner, and a member who is connected, with so many vaults and hosts in common. */
async function startCrew(vaultCount: number, hostCount: number) {
  const service = await BenchService.start(run);
  const team = await startTeam(run, service);
  const { owner } = team;
  const member = await team.add("member", "Editor", { isLive: true });
  const names = ["Team", ...Array.from({ length: vaultCount - 1 }, (_, index) => `Vault ${index}`)];
  for (const name of names.slice(1)) await owner.createVault(name, [owner, "Editor"], [member, "Editor"]);
  const places = names.map((name) => owner.inVault(name));
  await owner.store.changeRecords((writer) => {
    for (let index = 0; index < hostCount; index++) {
      const fields = { label: `host ${index}`, address: "192.0.2.1", ssh_config: { port: 2222 } };
      writer.setHost(new Host({ ...fields, ...places[index % places.length] }));
    }
  });
  await owner.sync();
  await member.sync();
  await member.until(({ entities }) => entities.hosts.length === hostCount);

  const [first] = owner.store.collections.hosts.models.take(1);
  let label = "";
  const edit = () => {
    label = `changed ${performance.now()}`;
    return owner.store.setHost(owner.store.getHost(first!.attributes)!.clone({ label }));
  };
  const hasArrived = () =>
    member.store.collections.hosts.findByRemoteId(first!.attributes.id)!.get("label") === label;
  const settle = async () => {
    await member.sync();
    await owner.sync();
  };
  return { service, owner, member, edit, hasArrived, settle };
}

const syncOnce = (teammate: Teammate) => teammate.ask(sync, "does-not-block-ui");

async function judgeMemory({ service, owner }: Awaited<ReturnType<typeof startCrew>>): Promise<void> {
  const { api } = owner.facade;
  const channel = presenceChannelName(owner.state.user.team!.id!);
  const commands = [
    { id: 1, method: "connect", params: await api.getRealtimeToken() },
    { id: 2, method: "subscribe", params: { channel, ...(await api.getSubscriptionToken(channel)) } },
  ];
  const comeAndGo = async () => {
    const socket = new WebSocket(service.address.replace("http", "ws") + ApiEndpoints.centrifugoWebsocket);
    await once(socket, "open");
    for (const command of commands) {
      socket.send(JSON.stringify(command));
      const [answer] = await once(socket, "message");
      if (!JSON.parse(String(answer)).result) throw new Error(`The service has refused: ${answer}`);
    }
    socket.close();
    await once(socket, "close");
  };
  const inspector = await service.inspect();
  const connect = async (count: number) => {
    for (let done = 0; done < count; done += AT_ONCE)
      await Promise.all(Array.from({ length: AT_ONCE }, comeAndGo));
    return (await inspector.memoryUsed()) / 1e6;
  };
  const early = await connect(EARLY_CONNECTIONS);
  const late = await connect(CONNECTIONS - EARLY_CONNECTIONS);
  inspector.close();
  judge("the service's memory after 10,000 realtime connections, against 1,000", [late, early], 1.1, "MB");
}

const small = await startCrew(2, 200);
const large = await startCrew(10, 20_000);

const reachTeammate = (crew: typeof small) => async () => {
  await crew.edit();
  await Promise.all([syncOnce(crew.owner), crew.member.until(crew.hasArrived)]);
};
// A personal edit, so that no teammate's sync runs beside it in this process.
const syncAlone = async ({ owner }: typeof small) => {
  await owner.store.setHost(new Host({ label: "own", address: "192.0.2.1" }));
  await syncOnce(owner);
};
judge(
  "an edit until it is in a teammate's store, against one sync",
  (
    await compare(() => syncAlone(small), reachTeammate(small), { roundCount: ROUNDS, prepare: small.settle })
  ).reverse() as [number, number],
  3,
);

judge(
  "an edit's syncs among 10 vaults with 20,000 hosts, against 2 with 200",
  await compare(reachTeammate(large), reachTeammate(small), {
    roundCount: ROUNDS,
    prepare: async () => void (await Promise.all([small.settle(), large.settle()])),
  }),
  3,
);
await judgeMemory(small);
for (const cleanUp of cleanUps.reverse()) await cleanUp();
process.exit();
