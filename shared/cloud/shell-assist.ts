import { z } from "zod";
import { serverId } from "./records.ts";

const fact = z.string().max(1000);

/** What the user wants done, and what is known of the system on which the command will run. */
export const commandRequest = z.object({
  prompt: z.string().trim().min(1).max(10_000),
  meta: z
    .object({ os_name: fact, tags: z.array(fact).max(1000), shell_type: fact, connection_type: fact })
    .partial()
    .optional(),
});

export const generatedCommand = z.object({
  id: serverId,
  result: z.string(),
  description: z.string(),
  risk_level: z.string(),
  /** How often this account has run the same command. */
  execution_counter: z.number(),
});

export type CommandRequest = z.infer<typeof commandRequest>;
export type GeneratedCommand = z.infer<typeof generatedCommand>;
