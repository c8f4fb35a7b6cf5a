import type { TestContext } from "node:test";
import type { Saga } from "redux-saga";
import type { RequestFamily } from "#shared/actions/create-request.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import {
  type AccessGrant,
  createTeam,
  createVaults,
  grantAccessToVaults,
  inviteTeamMember,
  updateVault,
} from "#shared/actions/team.ts";
import type { MemberRole } from "#shared/cloud/team.ts";
import { applyVaultConfig, type VaultConfig } from "#shared/records/vault.ts";
import { unwrap } from "#shared/result.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { syncOnPushNotification } from "#shared/state/sync.ts";
import { teamOwnerIdSelector, userIdSelector } from "#shared/state/user.ts";
import { allVaultsSelector } from "#shared/state/vaults.ts";
import type { VaultRole } from "#shared/vaults/vault-record.ts";
import { serveAccountRequests } from "../background-process/src/account/account-requests.ts";
import { password, TestDevice } from "../background-process/src/account/test-account.ts";
import type { TeamChannelCompanion } from "../background-process/src/realtime/channels.ts";
import { watchRealtime } from "../background-process/src/realtime/watch-realtime.ts";
import type { Store } from "../background-process/src/storage/store.ts";
import { serveSyncRequests } from "../background-process/src/sync/sync-requests.ts";
import { refreshTeam } from "../background-process/src/team/refresh-team.ts";
import { watchTeam } from "../background-process/src/team/watch-team.ts";
import type { CloudService } from "../cloud-service/start-cloud-service.ts";

type Test = Pick<TestContext, "after">;
export type TeamService = Pick<CloudService, "address" | "readMails">;

export interface TeammateOptions {
  /** Connects to the realtime server. Without that, a device syncs only when the test or a request has it do so. */
  isLive?: boolean;
  companion?: TeamChannelCompanion;
}

/** The link of the latest mail to this address. */
export const latestLinkTo = (service: TeamService, email: string): string =>
  service.readMails().find(({ to }) => to === email)!.link!;

/** Presses the one button of the page behind the latest mail to this address. */
export async function followLatestLink(service: TeamService, email: string): Promise<void> {
  const response = await fetch(latestLinkTo(service, email), { method: "POST" });
  if (!response.ok) throw new Error(`The page has refused: ${await response.text()}`);
}

let deviceCount = 0;

/**
 * A signed-in device in the test's own process, with the background's real workflows and no window. A real program
 * becomes another device of the same user by `ask("LOGIN", teammate.login)`.
 */
export class Teammate {
  readonly email: string;
  readonly device: TestDevice;

  /** A new account with a confirmed address. A name without a domain gets one. */
  static async signUp(test: Test, service: TeamService, name: string, options?: TeammateOptions) {
    const teammate = await Teammate.#start(
      test,
      service,
      name.includes("@") ? name : `${name}@example.com`,
      options,
    );
    const { email, facade } = teammate;
    await facade.api.sendEmailCode(email);
    const [email_verification_code] = /\d{8}/.exec(service.readMails().find(({ to }) => to === email)!.text)!;
    await facade.auth.signUp({ email, password, email_verification_code });
    return teammate.#signIn();
  }

  /** A further device of an account. */
  static async signIn(test: Test, service: TeamService, email: string, options?: TeammateOptions) {
    return (await Teammate.#start(test, service, email, options)).#signIn();
  }

  static async #start(test: Test, service: TeamService, email: string, options: TeammateOptions = {}) {
    let stop = () => {};
    // Before the device's own, which closes its database.
    test.after(() => stop());
    const device = await TestDevice.start(test, `device ${++deviceCount}`, service);
    const { runner, facade } = device;
    const tasks = [serveAccountRequests, serveSyncRequests, watchTeam].map((serve) =>
      runner.run(serve, facade),
    );
    const { isLive, companion } = options;
    if (isLive) tasks.push(runner.run(watchRealtime as Saga, facade, companion ? [companion] : []));
    stop = () => {
      for (const task of tasks) task.cancel();
      facade.api.endSession();
    };
    return new Teammate(email, device);
  }

  private constructor(email: string, device: TestDevice) {
    this.email = email;
    this.device = device;
  }

  get facade() {
    return this.device.facade;
  }

  get store(): Store {
    return this.facade.store as Store;
  }

  get state(): RootState {
    return this.device.state.getState();
  }

  get userId(): number {
    return userIdSelector(this.state)!;
  }

  get login() {
    return { username: this.email, password, rememberPassword: true };
  }

  ask<Payload, Answer>(family: RequestFamily<Payload, Answer>, payload: NoInfer<Payload>): Promise<Answer> {
    return dispatchRequest(this.device.runner, family, payload);
  }

  /** A whole sync, after any that runs. */
  async sync(): Promise<void> {
    await this.ask(syncOnPushNotification, undefined);
  }

  /** What a live device does by itself when the team changes. */
  async catchUp(): Promise<void> {
    await this.device.runner.run(refreshTeam, this.facade).toPromise();
    await this.sync();
  }

  /** Resolves once the state is as the test expects it. */
  until(isReached: (state: RootState) => unknown): Promise<void> {
    return new Promise((resolve) => {
      const look = () => {
        if (!isReached(this.state)) return;
        unsubscribe();
        resolve();
      };
      const unsubscribe = this.device.state.subscribe(look);
      look();
    });
  }

  vault(name: string) {
    return allVaultsSelector(this.state).find((vault) => vault.name === name)!;
  }

  /** The fields that put a record into the vault of this name. */
  inVault(name: string): VaultConfig {
    return applyVaultConfig(this.vault(name));
  }

  async createVault(vaultName: string, ...members: [Teammate, VaultRole][]): Promise<void> {
    const newVaultMembers = members.map(([{ userId }, role]) => ({ user_id: userId, role }));
    const teamOwnerId = teamOwnerIdSelector(this.state)!;
    unwrap(await this.ask(createVaults, { teamOwnerId, vaults: [{ vaultName, newVaultMembers }] }));
  }

  /** Adds somebody to a vault or changes their role; without a role, removes them. */
  async setRole(
    vaultName: string,
    { userId }: Pick<Teammate, "userId">,
    role: VaultRole | null,
  ): Promise<void> {
    const { id, members } = this.vault(vaultName);
    const others = members.filter(({ user_id }) => user_id !== userId);
    const update = {
      vaultId: id!,
      vaultName,
      teamOwnerId: teamOwnerIdSelector(this.state)!,
      originalVaultMembers: [...members],
      newVaultMembers: role ? [...others, { user_id: userId, role }] : others,
    };
    unwrap(await this.ask(updateVault, update));
  }

  async #signIn(): Promise<this> {
    await this.device.signIn({ username: this.email });
    await this.catchUp();
    return this;
  }
}

/** A team at the real service, made by the same requests as a user's. */
export async function startTeam(
  test: Test,
  service: TeamService,
  ownerName = "owner",
  options?: TeammateOptions,
) {
  const owner = await Teammate.signUp(test, service, ownerName, options);
  await owner.ask(createTeam, { teamName: "Crew" });

  /** Somebody who has accepted an invitation, and waits. */
  async function addWaiting(name: string, own = options): Promise<Teammate> {
    const member = await Teammate.signUp(test, service, name, own);
    await owner.ask(inviteTeamMember, { email: member.email, role: "Editor" });
    await followLatestLink(service, member.email);
    await member.catchUp();
    return member;
  }

  async function grant(member: Teammate, role: MemberRole = "Editor", more: Partial<AccessGrant> = {}) {
    unwrap(
      await owner.ask(grantAccessToVaults, {
        memberId: member.userId,
        defaultVault: { role },
        vaults: [],
        ...more,
      }),
    );
    await member.catchUp();
  }

  /** Somebody with access, in this role in the default vault "Team". */
  async function add(name: string, role: MemberRole = "Editor", own = options): Promise<Teammate> {
    const member = await addWaiting(name, own);
    await grant(member, role);
    return member;
  }

  return { owner, add, addWaiting, grant };
}
