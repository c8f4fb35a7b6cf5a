import assert from "node:assert/strict";
import { test } from "node:test";
import { configureStore } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { apiCertificateChecked, getSslVerificationStatus } from "#shared/state/api-certificate.ts";
import { addLocalInAppMessage, type InAppMessage } from "#shared/state/in-app-messages.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { serveCertificateStatus } from "./certificate-status.ts";

test("a certificate failure is reported to the caller and shown to the user", async () => {
  const messages: InAppMessage[] = [];
  const runner = createSagaMiddleware();
  const store = configureStore({
    reducer: (state: ReturnType<typeof rootReducer> | undefined, action: Action) => {
      if (addLocalInAppMessage.request.match(action)) messages.push(action.payload);
      return rootReducer(state, action);
    },
    middleware: (standard) => standard({ serializableCheck: false }).concat(runner),
  });
  runner.run(serveCertificateStatus);

  const answers: boolean[] = [];
  for (const failed of [false, true, false]) {
    store.dispatch(apiCertificateChecked({ failed }));
    answers.push(await dispatchRequest(runner, getSslVerificationStatus, undefined));
  }
  assert.deepEqual(answers, [false, true, false]);
  assert.deepEqual(
    messages.map(({ id, type }) => [id, type]),
    [["ssl-verification-failed", "critical"]],
  );
});
