import { z } from "zod";
import { isSessionLogName } from "#native/libvellmar/session-log-path.ts";

const text = z.string().catch("");
const optionalText = z.string().optional().catch(undefined);
const optionalId = z.number().int().positive().optional().catch(undefined);

/**
 * Validates a connection received from another device or a teammate. Invalid values count as missing, and so does a
 * log whose name points outside the session log folder.
 */
export const historyCommandSchema = z.object({
  connection_type: z.string().nullable().catch(null),
  charset: text,
  error_message: text,
  host: text,
  port: z.number().catch(0),
  startup_command: optionalText,
  title: text,
  use_mosh: z.boolean().catch(false),
  user_name: text,
  color_scheme: text,
  env_variables: text,
  mosh_server_command: optionalText,
  version_code: z.number().catch(1),
  host_os_name: text,
  tags: z.array(z.string()).catch([]),
  host_id: optionalId,
  key_id: optionalId,
  visible_identity_id: optionalId,
  session_log_data: z
    .object({ name: z.string().refine(isSessionLogName), secretKey: z.string() })
    .optional()
    .catch(undefined),
});
