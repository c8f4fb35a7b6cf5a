import { Button } from "../../kit/index.ts";
import { remainingText, sizeText } from "../file-texts.ts";
import { ProgressListItem } from "./progress-list-item.tsx";
import { hasFailed, percentageOf, type TransferRow } from "./transfer-rows.ts";
import type { Transfers } from "./transfers.ts";

interface TransferProgressItemProps {
  row: TransferRow;
  transfers: Transfers;
  /** Replaces the closing of the copy. */
  onDiscard?: () => void;
}

function describe(row: TransferRow): string | undefined {
  if (hasFailed(row)) {
    const isCutShort = row.itemsWithError.some(({ isCutShort }) => isCutShort);
    return isCutShort ? "The file there is cut short. Retry to complete it." : undefined;
  }
  const showsFiles = row.item.origin.isDirectory || row.filesCount > 1;
  return [
    showsFiles && `${row.filesTransferred + row.filesSkipped} of ${row.filesCount} files`,
    `${sizeText(row.transferred)}/${sizeText(row.length)}`,
    `${sizeText(row.speed)}/s`,
    row.remaining !== null && remainingText(row.remaining),
  ]
    .filter(Boolean)
    .join(", ");
}

export function TransferProgressItem({
  row,
  transfers,
  onDiscard = () => void transfers.discard(row.id),
}: TransferProgressItemProps) {
  const error = hasFailed(row) ? row.itemsWithError[0]!.error || "error" : undefined;
  return (
    <ProgressListItem
      name={row.item.path}
      extension={row.item.origin.extension}
      fileInfo={describe(row)}
      percentage={percentageOf(row)}
      error={error}
      onErrorClick={() => transfers.settleFailures(row)}
      actions={
        <>
          {error && !row.isDiscarded && (
            <Button size="medium" color="accent" onClick={() => transfers.retry(row.id)}>
              Retry
            </Button>
          )}
          <Button size="medium" progress={row.isDiscarded} onClick={onDiscard}>
            Discard
          </Button>
        </>
      }
    />
  );
}
