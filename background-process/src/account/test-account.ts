import { join } from "node:path";
import type { TestContext } from "node:test";
import { configureStore } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import type { ApiClientFields } from "../api/api-client.ts";
import { connectToCloud } from "../api/test-cloud.ts";
import { SettingsCollection } from "../storage/local-tables/settings-collection.ts";
import { ApiFacade } from "./api-facade.ts";

export const email = "ada@example.com";
export const password = "correct horse";

type Test = Pick<TestContext, "after">;

/**
 * A simulated device with its own folder. All devices of a test share one process and therefore its settings, so
 * none remembers the password.
 */
export class TestDevice {
  /** Runs the background workflows that a test starts. */
  readonly runner = createSagaMiddleware();
  readonly state = configureStore({
    reducer: rootReducer,
    middleware: (standard) =>
      standard({ serializableCheck: false, immutableCheck: false }).concat(this.runner),
  });
  readonly facade: ApiFacade;

  static async start(
    test: Test,
    name: string,
    service: { address: string },
    fields?: Partial<ApiClientFields>,
  ) {
    const { userDataPath, sessionLogsPath } = useTestEnvironment(test);
    const databasePath = join(userDataPath, name, "records.sqlite");
    const device = new TestDevice(databasePath, sessionLogsPath, connectToCloud(service, fields));
    await device.facade.settings.initializeStorage();
    await device.facade.init({ isProgramStart: true });
    test.after(() => device.facade.store.database.close());
    return device;
  }

  private constructor(
    databasePath: string,
    sessionLogsPath: string,
    { api, gateway }: ReturnType<typeof connectToCloud>,
  ) {
    this.facade = new ApiFacade({
      api,
      gRPCApi: gateway,
      settings: new SettingsCollection(databasePath),
      storeParts: { databasePath },
      sessionLogsPath,
      sepKeys: { removeKey: async () => {} },
      dispatch: this.state.dispatch,
    });
  }

  async signUp(): Promise<void> {
    await this.facade.auth.signUp({ email, password });
    await this.signIn();
  }

  async signIn(fields: { username?: string; password?: string; authyToken?: string } = {}): Promise<void> {
    const login = { username: email, password, ...fields };
    const response = await this.facade.auth.login(login);
    await this.facade.afterLogin({ ...login, rememberPassword: false, isReLogin: false, response });
  }

  async sync(): Promise<void> {
    await this.facade.sync(await this.facade.auth.updateUserProfile());
  }
}
