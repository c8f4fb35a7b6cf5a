import type { Transferable } from "#shared/vaults/transfer.ts";

/** The copies that earlier transfers have made, so that a vault gets one copy of a snippet that many hosts share. */
export class TransferCopiesStore {
  #localIds = new Map<string, number>();

  get(vaultKey: number | null, original: Transferable): number | undefined {
    return this.#localIds.get(`${vaultKey} ${original.entityLocalPath}`);
  }

  /** Called once the copies are stored for good. */
  set(vaultKey: number | null, copies: ReadonlyMap<Transferable, Transferable>): void {
    for (const [original, { local_id }] of copies) {
      if (original.local_id && local_id)
        this.#localIds.set(`${vaultKey} ${original.entityLocalPath}`, local_id);
    }
  }

  /** After a log-out the local ids name another user's records. */
  clear(): void {
    this.#localIds.clear();
  }
}
