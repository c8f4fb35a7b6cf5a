import { type FormEvent, useState } from "react";
import { type AccountFailure, login, logout } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { DialogProps } from "../base/dialogs/dialog.tsx";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { Button } from "../kit/buttons/button.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { withFullscreenStyleWrapper } from "../kit/dialogs/dialog-frames.tsx";
import { ErrorMessage } from "../kit/forms/helper-text.tsx";
import { InputField } from "../kit/forms/input-field.tsx";
import { Typography } from "../kit/text/typography.tsx";

const CODE_REQUIRED = 487;

const useStyles = defineStyles()({
  screen: { display: "flex", flex: 1, alignItems: "center", justifyContent: "center", overflowY: "auto" },
  form: { display: "flex", flexDirection: "column", gap: 16, width: 340, padding: 20 },
  heading: { display: "flex", flexDirection: "column", gap: 6, marginBottom: 8 },
});

interface SignInScreenProps extends Pick<DialogProps, "closeDialog"> {
  /** Who was signed in before. */
  initEmail: string;
}

/** Stands over the whole window until the user has signed in, or does without his account. */
export const SignInScreen = withFullscreenStyleWrapper(function SignInScreen({
  initEmail,
  closeDialog,
}: SignInScreenProps) {
  const { classes } = useStyles();
  const runner = useWorkflows();
  const [username, setUsername] = useState(initEmail);
  const [password, setPassword] = useState("");
  const [authyToken, setAuthyToken] = useState("");
  const [isCodeRequired, setCodeRequired] = useState(false);
  const [failure, setFailure] = useState<AccountFailure>();
  const [isLeaving, setLeaving] = useState(false);
  const [running, setRunning] = useState<"login" | "logout">();

  const run = async (action: "login" | "logout", request: () => Promise<unknown>) => {
    setRunning(action);
    setFailure(undefined);
    try {
      await request();
      closeDialog();
    } catch (error) {
      const reason = error as AccountFailure;
      // The first 487 only says that a code is needed.
      if (reason.status !== CODE_REQUIRED || isCodeRequired) setFailure(reason);
      if (reason.status === CODE_REQUIRED) setCodeRequired(true);
      setRunning(undefined);
    }
  };
  const logIn = (event: FormEvent) => {
    event.preventDefault();
    const code = isCodeRequired ? { authyToken } : {};
    const fields = { username, password, rememberPassword: true, isReLogin: initEmail !== "", ...code };
    void run("login", () => dispatchRequest(runner, login, fields));
  };

  const isOtherUser = initEmail !== "" && username.trim().toLowerCase() !== initEmail.toLowerCase();
  const isComplete = Boolean(username.trim() && password && (authyToken || !isCodeRequired));
  return (
    <div className={classes.screen}>
      <form className={classes.form} onSubmit={logIn}>
        <div className={classes.heading}>
          <Typography variant="h2">Log in</Typography>
          <Typography color="secondary">Your vaults stay on this device until you log out.</Typography>
        </div>
        <InputField
          label="Email"
          type="email"
          autoFocus={!initEmail}
          value={username}
          onChange={({ target }) => setUsername(target.value)}
        />
        <InputField
          label="Password"
          type="password"
          autoFocus={Boolean(initEmail)}
          error={failure?.status === 401}
          value={password}
          onChange={({ target }) => setPassword(target.value)}
        />
        {isCodeRequired && (
          <InputField
            label="Verification code"
            autoFocus
            autoComplete="one-time-code"
            error={failure?.status === CODE_REQUIRED}
            value={authyToken}
            onChange={({ target }) => setAuthyToken(target.value)}
          />
        )}
        {isOtherUser && (
          <Typography color="secondary">
            Another account takes the place of {initEmail} on this device. What {initEmail} hasn't synced yet
            is lost.
          </Typography>
        )}
        {failure && <ErrorMessage>{failure.message || "Something went wrong, try again."}</ErrorMessage>}
        <Button
          type="submit"
          color="accent"
          fullWidth
          disabled={!isComplete || running !== undefined}
          progress={running === "login"}
        >
          Log in
        </Button>
        <Button
          variant="ghost"
          fullWidth
          disabled={running !== undefined}
          onClick={() => setLeaving(!isLeaving)}
        >
          {isLeaving ? "Cancel" : "Log out"}
        </Button>
        {isLeaving && (
          <>
            <Typography color="secondary">
              This removes your data from this device. What your account doesn't have yet is lost.
            </Typography>
            <Button
              color="destructive"
              fullWidth
              disabled={running !== undefined}
              progress={running === "logout"}
              onClick={() => run("logout", () => dispatchRequest(runner, logout, undefined))}
            >
              Remove and log out
            </Button>
          </>
        )}
      </form>
    </div>
  );
});
