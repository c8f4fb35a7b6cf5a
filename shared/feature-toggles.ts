import { deviceSettings } from "./device-settings/device-settings.ts";
import { CONTROL_TREATMENT } from "./state/experiments.ts";
import type { RootState } from "./state/root-reducer.ts";

let areAllChangeable = false;

/**
 * Makes the stored value of every toggle apply in this process: for developers, and on the component page. Users
 * can only change the toggles that are meant for them.
 */
export function allowAllToggles(): void {
  areAllChangeable = true;
}

/** A switch by which developers try something out on one device. */
export class FeatureToggle<Value = boolean> {
  readonly label: string;
  readonly defaultValue: Value;
  readonly isProdAvailable: boolean;

  constructor(label: string, defaultValue: Value, isProdAvailable = false) {
    this.label = label;
    this.defaultValue = defaultValue;
    this.isProdAvailable = isProdAvailable;
  }

  get keyForStorage(): string {
    return `feature_toggle:${this.label}`;
  }

  value(): Value {
    const stored = this.#isChangeable ? deviceSettings.getItem(this.keyForStorage) : null;
    if (!stored) return this.defaultValue;
    try {
      return JSON.parse(stored) as Value;
    } catch {
      return this.defaultValue;
    }
  }

  update(value: Value): void {
    const text = JSON.stringify(value) as string | undefined;
    if (text !== undefined && this.#isChangeable) deviceSettings.setItem(this.keyForStorage, text);
  }

  get #isChangeable(): boolean {
    return areAllChangeable || this.isProdAvailable;
  }
}

const automatic = "auto";

/** Forces one variant of a remote experiment on this device. */
class ExperimentToggle<Variant extends string = string> extends FeatureToggle<Variant | "auto"> {
  readonly availableValues: readonly (Variant | "auto")[];

  constructor(name: string, variants: readonly Variant[]) {
    super(name, automatic);
    this.availableValues = [automatic, ...variants];
  }

  get name(): string {
    return this.label;
  }

  /** Empty while the experiment itself decides. */
  get variant(): Variant | "" {
    const value = this.value();
    return value === automatic ? "" : value;
  }
}

/** Whether the certificate of the cloud service must be one of those that the program knows. */
export const CertificatePinningToggle = new FeatureToggle("certificate_pinning", true);

/** Whether host forms offer the choice between IPv4 and IPv6. */
export const IpVersionToggle = new FeatureToggle("ip_version", true);

export const featureToggles = [CertificatePinningToggle, IpVersionToggle];

export const SignUpEmailVerificationToggle = new ExperimentToggle("sign_up_email_verification", [
  "baseline",
  "email_verification",
  "control_segment",
  "disabled",
]);

export const experimentToggles = [SignUpEmailVerificationToggle];

/** How sign-up verifies the e-mail address: by a mailed code, unless an experiment says otherwise. */
export function signUpEmailVerificationTreatmentSelector({ experiments }: RootState): string {
  const treatment =
    SignUpEmailVerificationToggle.variant || experiments.treatments[SignUpEmailVerificationToggle.name];
  return !treatment || treatment === CONTROL_TREATMENT ? "email_verification" : treatment;
}
