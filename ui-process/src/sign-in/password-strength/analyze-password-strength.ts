type PasswordLevel = "empty" | "unsafe" | "weak" | "strong";

export interface PasswordFeedback {
  level: PasswordLevel;
  warning: string;
  suggestions: string[];
}

export interface PasswordOptions {
  email?: string;
  /** The password that is being changed. */
  prevPassword?: string;
}

/** The estimator's time grows steeply with the length. */
const LONGEST_RATED = 100;
const DEFAULT_SUGGESTION = "Add another word or two. Uncommon words are better.";

export const isPasswordLevelValid = (level: PasswordLevel) => level === "weak" || level === "strong";

function convertScoreToLevel(score: number): PasswordLevel {
  if (score <= 2) return "unsafe";
  return score === 3 ? "weak" : "strong";
}

export async function analyzePasswordStrength(
  password: string,
  options: PasswordOptions = {},
): Promise<PasswordFeedback> {
  const warning = findBrokenRule(password, options);
  if (warning) return { level: "unsafe", warning, suggestions: [] };
  // The estimator's dictionaries are large.
  const { estimator } = await import("./estimator.ts");
  const { score, feedback } = estimator.check(password.slice(0, LONGEST_RATED));
  const level = password ? convertScoreToLevel(score) : "empty";
  const advice = feedback.suggestions.length > 0 ? feedback.suggestions : [DEFAULT_SUGGESTION];
  return { level, warning: feedback.warning ?? "", suggestions: level === "strong" ? [] : advice };
}

function findBrokenRule(password: string, { email, prevPassword }: PasswordOptions): string | undefined {
  if (prevPassword && password === prevPassword) return "Password must be different from the current one.";
  if (!email) return undefined;
  if (password === email) return "Password must be different from the email.";
  if (password.toLowerCase() === email.toLowerCase()) {
    return "Password must not be a derivative of the email.";
  }
  return undefined;
}
