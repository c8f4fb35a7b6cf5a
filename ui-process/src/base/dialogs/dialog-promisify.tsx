import type { ComponentType } from "react";
import { createRoot, type Root } from "react-dom/client";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { invariant } from "#shared/invariant.ts";
import { logger } from "#shared/logger/logger.ts";
import type { StoreForUi } from "../../app/window/create-store-for-ui.ts";
import { CommonProviders } from "../window/common-providers.tsx";
import { dialogHost } from "./dialog-host.ts";
import { type PromiseModalOptions, PromiseModalWrapper } from "./promise-modal-wrapper.tsx";

/** The callbacks that end a dialog, which are passed to it from here. */
interface Answers {
  // biome-ignore lint/suspicious/noExplicitAny: each dialog has an answer of its own
  onOk?: (value: any) => void;
  onClose?: () => void;
}

type AnswerOf<Props extends Answers> = Parameters<NonNullable<Props["onOk"]>>[0];

/**
 * Shows a dialog in this window and awaits the answer. Any other end, including a crash of the dialog, rejects with
 * `UserCancelDialogueError`.
 */
type PromisedDialog<Props extends Answers> = (
  props: Omit<Props, keyof Answers>,
  container?: () => Element | null,
  signal?: AbortSignal,
) => Promise<AnswerOf<Props>>;

/** Turns dialog components into functions that views and workflows of this window can await. */
class DialogPromisify {
  #contexts: StoreForUi | undefined;
  /** Each dialog has its own React root, so that no other view can unmount it. */
  #open = new Map<Root, (reason: UserCancelDialogueError) => void>();

  setContexts(runner: StoreForUi["runner"], store: StoreForUi["store"]): void {
    this.#contexts = { runner, store };
  }

  promisify<Props extends Answers>(
    Dialog: ComponentType<Props>,
    options: PromiseModalOptions = {},
  ): PromisedDialog<Props> {
    return async (props, container = dialogHost, signal) => {
      invariant(this.#contexts);
      if (signal?.aborted) throw new UserCancelDialogueError();

      const answer = Promise.withResolvers<AnswerOf<Props>>();
      const close = () => answer.reject(new UserCancelDialogueError());
      const root = createRoot(document.createElement("div"), {
        onUncaughtError(error) {
          logger.exception("A dialog has failed", error);
          close();
        },
      });
      this.#open.set(root, answer.reject);
      signal?.addEventListener("abort", close);
      const dialogProps = { ...props, onOk: answer.resolve, onClose: close } as unknown as Props;
      root.render(
        <CommonProviders {...this.#contexts}>
          <PromiseModalWrapper {...options} container={container()} onClose={close}>
            <Dialog {...dialogProps} />
          </PromiseModalWrapper>
        </CommonProviders>,
      );
      try {
        return await answer.promise;
      } finally {
        signal?.removeEventListener("abort", close);
        this.#open.delete(root);
        root.unmount();
      }
    };
  }
}

export const dialogPromisify = new DialogPromisify();
