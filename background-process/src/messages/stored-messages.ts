import type { ServiceMessage } from "#shared/cloud/messages.ts";
import {
  type InAppMessage,
  MESSAGE_ACTION_KEX,
  TRANSIENT_MESSAGE_ID,
} from "#shared/state/in-app-messages.ts";
import type { InAppMessageRepository } from "../storage/local-tables/in-app-message-repository.ts";

type MessageId = InAppMessage["id"];

/** The messages on this device. Only the device knows which of them the user has seen or removed. */
export class StoredMessages {
  readonly #repository: InAppMessageRepository;

  constructor(repository: InAppMessageRepository) {
    this.#repository = repository;
  }

  async list(): Promise<InAppMessage[]> {
    const all = await this.#repository.getAll();
    await this.#delete(all.filter(({ id }) => id === TRANSIENT_MESSAGE_ID));
    return all.filter(({ id }) => id !== TRANSIENT_MESSAGE_ID);
  }

  /** A message replaces the stored one with its id. */
  async save(messages: InAppMessage[]): Promise<void> {
    for (const { local_id: _, ...message } of messages) {
      if (message.id === TRANSIENT_MESSAGE_ID) continue;
      const known = await this.#repository.getById(message.id);
      await this.#repository.set({ ...message, ...(known && { local_id: known.local_id }) });
    }
  }

  async markAsSeen(id: MessageId): Promise<void> {
    const message = await this.#repository.getById(id);
    if (message) await this.#repository.set({ ...message, is_seen: true });
  }

  /** The service would send its message again, so that one stays with a mark. */
  async remove(ids: MessageId[]): Promise<void> {
    const removed = (await this.list()).filter(({ id }) => ids.includes(id));
    await this.#delete(removed.filter(({ source }) => source !== "server"));
    await this.save(
      removed.filter(({ source }) => source === "server").map((message) => ({ ...message, dismissed: true })),
    );
  }

  /** Takes in the service's list. `merged` is that list with this device's marks, and `all` is what the bell shows. */
  async merge(received: ServiceMessage[]): Promise<{ merged: InAppMessage[]; all: InAppMessage[] }> {
    const stored = await this.list();
    const merged = received
      .toSorted((one, other) => other.created_at - one.created_at)
      .map((message): InAppMessage => {
        const known = stored.find(({ id }) => id === message.id);
        return {
          ...message,
          source: "server",
          created_at: new Date(message.created_at),
          is_seen: Boolean(known?.is_seen || message.is_seen),
          ...(known && { local_id: known.local_id }),
          ...(known?.dismissed && { dismissed: true }),
        };
      });
    // An access confirmation only holds as long as the service sends it.
    const kept = stored.filter(({ action }) => action !== MESSAGE_ACTION_KEX);
    await this.#delete(stored.filter(({ action }) => action === MESSAGE_ACTION_KEX));
    await this.save(merged);
    const all = [...kept, ...merged].filter(
      ({ id }, index, list) => list.findIndex((first) => first.id === id) === index,
    );
    return { merged, all };
  }

  #delete(messages: InAppMessage[]): Promise<void> {
    return this.#repository.delete(messages.map(({ local_id }) => local_id!));
  }
}
