import { z } from "zod";
import { listOf } from "./records.ts";

const text = z.string().max(10_000).optional();

/** A message for the bell, as the service sends it. */
const serviceMessage = z.object({
  id: z.number(),
  /** In milliseconds. */
  created_at: z.number().min(0).max(8e15),
  title: text,
  body: text,
  button_name: text,
  action: text,
  type: text,
  instant: z.boolean().optional(),
  is_seen: z.boolean().optional(),
  is_dismissible: z.boolean().optional(),
  force_to_do_action: z.boolean().optional(),
  message_attributes: z
    .object({
      user_pk: z.number(),
      user_email: z.string(),
      full_name: z.string(),
      number_of_reminders: z.number(),
    })
    .partial()
    .optional(),
});

export type ServiceMessage = z.infer<typeof serviceMessage>;

export const messageList = z.object({
  meta: z.object({ dot_type: z.string().nullable() }),
  objects: listOf(serviceMessage),
});

export const surveyAnswer = z.object({
  action: z.string().max(100),
  interacted_at: z.string().max(100),
  score: z.int().min(1).max(5).optional(),
  comment: text,
});
