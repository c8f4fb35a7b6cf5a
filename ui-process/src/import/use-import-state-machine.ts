import { useActor } from "@xstate/react";
import { useRef, useState } from "react";
import { useDispatch } from "react-redux";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import { type ImportFile, LARGEST_IMPORT_FILE_MB } from "#shared/import/import-input.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { createImportStateMachine, type ImportOwner } from "./import-machine.ts";
import type { ImportSurroundings } from "./import-services.ts";
import { fileFiltersOf, type ImportSource } from "./import-sources.ts";

/** Runs one wizard for as long as its screen is shown. */
export function useImportStateMachine(importOrigin: ImportSurroundings["importOrigin"], owner: ImportOwner) {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const latestOwner = useRef(owner);
  latestOwner.current = owner;
  const [machine] = useState(() =>
    createImportStateMachine({ runner, dispatch, importOrigin }, () => latestOwner.current),
  );
  const [{ value: state, context }, send, actor] = useActor(machine);
  const { importSource } = context;

  function loadFile(file: ImportFile | undefined) {
    // Reading took a while: the user may have left the file screen, or given it another file.
    const now = actor.getSnapshot();
    const isWanted = now.matches("dragAndDropScreen") || now.matches("invalidImportFile");
    if (!file || !isWanted || now.context.importSource !== importSource) return;
    send({ type: "SET_IMPORT_DATA", importSource, file });
    send({ type: "START_IMPORT_FLOW" });
  }

  return {
    state,
    context,
    send,
    chooseSource(source: ImportSource) {
      send({ type: "SET_IMPORT_DATA", importSource: source });
      if (source.isReadDirectly) send({ type: "START_IMPORT_FLOW" });
      else
        send({
          type: source.importName === "csv" ? "GO_TO_DOWNLOAD_CSV_TEMPLATE_SCREEN" : "GO_TO_DND_SCREEN",
        });
    },
    async chooseFile() {
      loadFile(await loadFromBridge(WINDOWS_MODULE).readImportFile(fileFiltersOf(importSource)));
    },
    async dropFile(dropped: File) {
      const nothing = new Uint8Array();
      const isTooLarge = dropped.size > LARGEST_IMPORT_FILE_MB * 2 ** 20;
      loadFile({
        name: dropped.name,
        bytes: isTooLarge ? nothing : await dropped.bytes().catch(() => nothing),
      });
    },
  };
}

export type ImportWizard = ReturnType<typeof useImportStateMachine>;

/** What every face of the wizard gets. */
export interface FaceProps {
  wizard: ImportWizard;
  /** Leaves the wizard without importing. */
  onClose(): void;
}
