/*
 * Fetches a user's treatments, mirrors them into the app state and decides when an experiment
 * counts as started. Connecting and starting both go through #updateTreatments, which merges the
 * answer into what is known and dispatches only a change. A start then compares the variant with
 * the stored one, and stores and reports it if it differs. Errors from the flag service or from
 * analytics are swallowed, so neither makes these methods reject.
 */
import { deepEqual } from "#shared/deep-equal.ts";
import { SignUpEmailVerificationToggle } from "#shared/feature-toggles.ts";
import { logger } from "#shared/logger/logger.ts";
import { CONTROL_TREATMENT, DISABLED_TREATMENT, setTreatments } from "#shared/state/experiments.ts";
import type { AnalyticsClient } from "../analytics/analytics-client.ts";
import type { ConnectFeatureFlagClient, Treatments } from "./feature-flag-client.ts";
import { TreatmentsClient } from "./treatments-client.ts";

/** An experiment that has started on this device, with the variant that the user has seen. */
export interface StartedExperiment {
  name: string;
  value: string;
}

interface ExperimentsDependencies {
  /**
   * Left out when there is no flag service; the flags asked for are then answered with control.
   */
  connect?: ConnectFeatureFlagClient;
  dispatch(action: ReturnType<typeof setTreatments>): unknown;
  /** Identifies a user who has not signed in. */
  getDeviceToken(): string;
  getStoredExperiments(): StartedExperiment[];
  setStoredExperiments(experiments: StartedExperiment[]): void;
}

const SIGN_UP_EMAIL_VERIFICATION = SignUpEmailVerificationToggle.name;

/** Knows who takes part in which experiment, and reports each variant once on a device. */
export class ExperimentsManager {
  /** Flags that other workflows set for those that query experiments. */
  props = { isUserReLogin: false, shouldSkipUpdatingExperiments: false };
  readonly #client: TreatmentsClient;
  readonly #deps: ExperimentsDependencies;
  #analyticsClient: Pick<AnalyticsClient, "track"> | undefined;
  #treatments: Treatments = {};
  /**
   * Read from storage once; after that #store updates this copy and the storage together.
   */
  #experiments: StartedExperiment[];

  constructor(deps: ExperimentsDependencies) {
    this.#deps = deps;
    this.#client = new TreatmentsClient([SIGN_UP_EMAIL_VERIFICATION], deps.connect);
    this.#experiments = deps.getStoredExperiments();
  }

  async connect(trafficKey: string | undefined, userType: string): Promise<void> {
    await this.#updateTreatments(trafficKey, userType);
  }

  /** Returns the variant to show, or nothing if the user is not in the experiment or the service cannot tell. */
  startSignUpEmailVerificationExperiment(
    trafficKey: string | undefined,
    userType: string,
  ): Promise<string | undefined> {
    return this.#startExperiment(SIGN_UP_EMAIL_VERIFICATION, trafficKey, userType);
  }

  initAnalyticsClient(client: Pick<AnalyticsClient, "track"> | undefined): void {
    // Passing undefined keeps the client set before. Set one before starting an experiment, since
    // a start is stored even when there is no client to report it.
    this.#analyticsClient = client ?? this.#analyticsClient;
  }

  setProps(props: Partial<ExperimentsManager["props"]>): void {
    // Changes the object in place: whoever holds props sees the update, and flags that are not
    // passed keep their values.
    Object.assign(this.props, props);
    logger.info("[Experiments]: Props has been updated");
  }

  async #startExperiment(
    name: string,
    trafficKey: string | undefined,
    userType: string,
  ): Promise<string | undefined> {
    await this.#updateTreatments(trafficKey, userType, [name]);
    const value = this.#treatments[name];
    // The stored entry survives control, so a user who gets baseline, control and baseline again
    // is reported once.
    if (!value || value === CONTROL_TREATMENT) return undefined;
    const started = this.#experiments.find((experiment) => experiment.name === name);
    if (started?.value === value) return value;

    const experiment = { name, value };
    // Storing comes first, so a failed report is not repeated on the next start. Replacing the old
    // entry keeps one entry per name.
    this.#store(
      started
        ? this.#experiments.map((other) => (other === started ? experiment : other))
        : [...this.#experiments, experiment],
    );
    // A disabled flag is remembered and returned like a variant, but it is no start to report.
    if (!isDisabled(value)) this.#reportStart(experiment);
    return value;
  }

  /** If the service is unreachable, the treatments stay as they are. */
  async #updateTreatments(
    trafficKey: string | undefined,
    userType: string,
    flags?: readonly string[],
  ): Promise<void> {
    try {
      const key = trafficKey ?? this.#deps.getDeviceToken();
      const attributes = { platform: "desktop", user_type: userType.toLowerCase() };
      const answer = await this.#client.getTreatments(key, attributes, flags);
      // A lookup for one flag overwrites that flag only; the others keep their last answer.
      const treatments = { ...this.#treatments, ...answer };
      if (deepEqual(treatments, this.#treatments)) return;
      this.#treatments = treatments;
      this.#deps.dispatch(setTreatments(treatments));
    } catch {}
  }

  #reportStart({ name, value }: StartedExperiment): void {
    try {
      // The variant goes out as iOSExperimentVariant although the platform is Desktop; the tests
      // read it under that name too.
      this.#analyticsClient?.track("$experiment_started", {
        Platform: "Desktop",
        ExperimentName: name,
        iOSExperimentVariant: value,
      });
    } catch {}
  }

  #store(experiments: StartedExperiment[]): void {
    // Callers pass a new array and do not edit the old one, so a list already handed to storage
    // stays as it was.
    this.#experiments = experiments;
    this.#deps.setStoredExperiments(experiments);
  }
}

/**
 * Only the treatment is lowercased, so the constant has to be lowercase for "Disabled" to match.
 */
const isDisabled = (treatment: string) => treatment.toLowerCase() === DISABLED_TREATMENT;
