import { z } from "zod";
import type { BodyOf } from "#shared/cloud/operations.ts";
import type { GeneratedCommand } from "#shared/cloud/shell-assist.ts";
import type { Account } from "./accounts/accounts.ts";
import type { CloudDatabase } from "./database.ts";
import { hashToken } from "./secrets.ts";
import { Refused } from "./web/refused.ts";

/** Shorter than the time for which a device waits for us, so that its user learns whose silence it was. */
const PATIENCE_MS = 45_000;

const INSTRUCTION = [
  "You turn a request into a shell command.",
  "The user's message is JSON: `request`, and what is known of the system on which the command will run.",
  "Answer with one JSON object and nothing else:",
  '{"command": the command, on one line if possible, "description": one sentence on what it does,',
  '"risk": "LOW" if it only reads, "MEDIUM" if it changes something, "HIGH" if it can destroy data or lock someone out}',
].join(" ");

const completion = z.object({ choices: z.array(z.object({ message: z.object({ content: z.string() }) })) });

const modelAnswer = z.object({
  command: z.string().trim().min(1).max(100_000),
  description: z.string().trim().max(2000).catch(""),
  risk: z
    .string()
    .toUpperCase()
    .pipe(z.enum(["LOW", "MEDIUM", "HIGH", "UNKNOWN"]))
    .catch("UNKNOWN"),
});

/** Has commands written by the model that the operator names. Of a command only its hash is kept, and no prompt. */
export class ShellAssist {
  readonly #database: CloudDatabase;
  readonly #patienceMs: number;
  readonly #url = process.env.VELLMAR_MODEL_URL?.replace(/\/+$/, "");
  readonly #name = process.env.VELLMAR_MODEL_NAME;
  readonly #key = process.env.VELLMAR_MODEL_KEY;

  constructor(database: CloudDatabase, patienceMs = PATIENCE_MS) {
    this.#database = database;
    this.#patienceMs = patienceMs;
  }

  get hasModel(): boolean {
    return Boolean(this.#url && this.#name);
  }

  async generate(account: Account, request: BodyOf<"getShellAssistAnswer">): Promise<GeneratedCommand> {
    if (!this.hasModel) throw new Refused(503, "No model is set for this service.");
    const { command, description, risk } = await this.#askModel(request);
    // The update changes nothing, but makes a command that is known already return its row, too.
    const { id, executions } = this.#database.get(
      `INSERT INTO generated_commands (account_id, command_hash) VALUES (?, ?)
       ON CONFLICT DO UPDATE SET executions = executions RETURNING id, executions`,
      account.id,
      hashToken(command),
    )!;
    return { id, result: command, description, risk_level: risk, execution_counter: executions };
  }

  markAsExecuted(account: Account, id: number): void {
    const sql = "UPDATE generated_commands SET executions = executions + 1 WHERE id = ? AND account_id = ?";
    if (!this.#database.run(sql, id, account.id)) throw new Refused(404, "There is no such command.");
  }

  /** What goes wrong is not logged: the errors of a parser quote the model's text. */
  async #askModel({ prompt, meta }: BodyOf<"getShellAssistAnswer">) {
    const signal = AbortSignal.timeout(this.#patienceMs);
    let response: Response;
    let body: string;
    try {
      response = await fetch(`${this.#url}/chat/completions`, {
        method: "POST",
        headers: {
          "content-type": "application/json",
          ...(this.#key && { authorization: `Bearer ${this.#key}` }),
        },
        body: JSON.stringify({
          model: this.#name,
          response_format: { type: "json_object" },
          messages: [
            { role: "system", content: INSTRUCTION },
            { role: "user", content: JSON.stringify({ request: prompt, ...meta }) },
          ],
        }),
        signal,
      });
      body = await response.text();
    } catch {
      throw new Refused(
        502,
        signal.aborted ? "The model did not answer in time." : "The model cannot be reached.",
      );
    }
    if (!response.ok) throw new Refused(502, `The model's server answered with status ${response.status}.`);
    try {
      const { content } = completion.parse(JSON.parse(body)).choices[0]!.message;
      // Many models put their JSON in a code fence although they were asked not to.
      return modelAnswer.parse(JSON.parse(content.replace(/^\s*```(?:json)?|```\s*$/g, "")));
    } catch {
      throw new Refused(502, "The model's answer holds no command.");
    }
  }
}
