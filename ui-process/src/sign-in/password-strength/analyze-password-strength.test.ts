import assert from "node:assert/strict";
import { test } from "node:test";
import { analyzePasswordStrength } from "./analyze-password-strength.ts";

const strong = "velvet otter juggles nine anchors";
const email = "quirky.walrus.1907@lighthouse.example";

test("rules come before the estimator, which sees a hundred characters", async () => {
  const cases: [password: string, level: string, advice: RegExp][] = [
    ["former horse battery staple", "unsafe", /different from the current one/],
    [email, "unsafe", /different from the email/],
    [email.toUpperCase(), "unsafe", /derivative of the email/],
    [`${email}!`, "strong", /^$/],
    ["password1", "unsafe", /common/],
    ["kwzrtpqxm", "weak", /Add another word|Add more words/],
    [strong, "strong", /^$/],
    ["a".repeat(100) + strong, "unsafe", /Repeated/],
  ];
  for (const [password, expected, advice] of cases) {
    const options = { email, prevPassword: "former horse battery staple" };
    const { level, warning, suggestions } = await analyzePasswordStrength(password, options);
    assert.equal(level, expected, password);
    assert.match(warning + suggestions.join(), advice);
  }
});
