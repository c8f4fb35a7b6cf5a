/*
 * Sends history items in one request, shrinking it while the server answers 413, and returns the
 * first answer that is accepted. Other errors go straight to the caller.
 */
import { HttpError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import type { HistoryRepository } from "./history-repository.ts";
import type { HistoryApi, HistoryItem, HistorySyncResponse } from "./history-wire.ts";

const INITIAL_BATCH_SIZE = 100;
const PAYLOAD_TOO_LARGE = 413;

interface Outgoing {
  items: readonly HistoryItem[];
  /** Server ids. */
  deleted: readonly number[];
  historyLastId: number | null;
  revision: unknown;
}

/**
 * Sends as many of the leading items as the server accepts at once; the rest go with the next exchange. An item
 * that is too large on its own is excluded for good.
 */
export async function sendInBatches(
  api: HistoryApi,
  repository: HistoryRepository,
  { items, deleted, historyLastId, revision }: Outgoing,
): Promise<HistorySyncResponse> {
  const send = (batch: readonly HistoryItem[]) =>
    api.syncHistory({
      historyconnection_set: [...batch],
      delete_historyconnection_set: [...deleted],
      history_last_id: historyLastId,
      revision,
    });

  let size = INITIAL_BATCH_SIZE;
  // The index moves only past an item that is too large on its own; success returns from inside
  // the loop.
  for (let index = 0; index < items.length; ) {
    const batch = items.slice(index, index + size);
    try {
      return await send(batch);
    } catch (error) {
      if (!(error instanceof HttpError) || error.status !== PAYLOAD_TOO_LARGE) throw error;
      if (batch.length > 1) {
        // If 100 items keep failing, the sizes are 100, 50, 25, 12, 6, 3 and 1. A batch here has
        // at least two items, so the size cannot become 0.
        size = Math.floor(batch.length / 2);
        continue;
      }
      const { local_id } = batch[0]!;
      if (local_id) repository.markCreateFailedAsUpdateFailedByLocalIds([local_id]);
      logger.exception("History sync: skipping oversized single history item", error, {
        extra: { reason: "history_sync_payload_413_single_item", local_id },
      });
      index++;
      // The item that forced the small size is gone, so the rest start at 100 again.
      size = INITIAL_BATCH_SIZE;
    }
  }
  // Deletions still have to go out when no batch was accepted to carry them.
  if (items.length === 0 || deleted.length > 0) return send([]);
  return {
    historyconnection_set: [],
    hostinteraction_set: [],
    deleted_historyconnection_set: [],
    log_set: [],
    deleted_log_set: [],
    device_set: [],
    revision,
  };
}
