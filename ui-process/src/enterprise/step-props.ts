export interface StepProps<Result = void> {
  onDone(result: Result): void;
  /** Shows the flow's error screen; the step starts afresh after it. */
  setError(error: unknown): void;
}

/** Of a person or a department. */
export const isValidName = (name: string): boolean => name.trim().length >= 2;
