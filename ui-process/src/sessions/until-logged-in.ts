import type { Stream } from "#shared/event-stream.ts";
import { mouseReport } from "#shared/terminal/control-sequences.ts";
import { lastLineOf } from "#shared/terminal/last-line.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import { asksForSecret } from "../terminal/password-prompt.ts";

interface Session {
  /** Gives a name only if the other end is a real shell. */
  getShell(): Promise<string | undefined>;
  terminalApi: { onTypedData: Stream<string> };
  onShellOutput: Stream<string>;
  onDisconnect: Stream<unknown>;
  onError: Stream<unknown>;
}

const englishNames = "(?:(?<!last )login(?: as| id| name)?|user(?: ?(?:name|id))?|account(?: name)?)";
/** What the name of a user is called in other languages, without the endings that vary. */
const foreignNames = [
  "benutzer|anmeld|identifiant|utilisateur|connexion|usuari|usuário|nombre|utilizador|utente|gebruiker|brug[ae]r|bruk[ae]r",
  "logind|logg inn|användar|inloggning|käyttäjä|tunnus|użytkowni|uživatel|přihlašovací|používateľ|prihlasovacie",
  "felhasznál|bejelentkez|utilizator|autentificare|kullanıcı|giriş|korisni|uporabni|đăng nhập|χρήστη|пользовател|логин",
  "користувач|потребител|корисни|用户|用戶|登录|登入|使用者|账号|帳號|ユーザ|ログイン|사용자|로그인|المستخدم|משתמש",
].join("|");
/** The answer may be shown behind it. A prompt such as "ada@login:~$" is none. */
const loginQuestion = new RegExp(
  `(?:${englishNames}\\s*|(?:${foreignNames})[\\p{L}\\p{M} ]*)(?::(?:\\s.*)?|：.*)$`.normalize("NFC"),
  "iu",
);
/** What some devices show before they ask for the login. */
const keyQuestion = /\bany key\b|\bpress (?:the )?<?(?:return|enter)\b/i;
/** fish sets the cursor behind its prompt from the beginning of the line, which does not begin anew. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: the sequence begins with one
const returnBehindPrompt = /\r(?=\x1b\[\d*C)/g;
/** How much of the output is kept; it must hold a prompt. */
const KEPT_CHARACTERS = 2000;
/** A prompt counts as one after this long. */
const PROMPT_REST_MS = 1000;
/** A server that has greeted for this long has no prompt. */
const GREETING_REST_MS = 10_000;
/** A server that says nothing for this long asks for no login. */
const LONGEST_SILENCE_MS = 30_000;

const isForUser = (line: string) =>
  loginQuestion.test(line.normalize("NFC")) || keyQuestion.test(line) || asksForSecret(line);

/**
 * A Telnet server asks for the login in the terminal, as some devices do even after that of SSH, and would take a script
 * for the answers. Settles when it has turned out to be a shell, or asks for something else, and is set up; where that
 * matters, a shell has shown its prompt by then. The result is false if the session ends before that, or if the user has
 * typed more than answers: the line that they have begun must not run with the script in it, and one that they have
 * entered may have opened another host or a program.
 */
export function untilLoggedIn(session: Session, setUp?: Promise<void>): Promise<boolean> {
  return new Promise((resolve) => {
    const listeners = new DisposableStore();
    const end = (isLoggedIn: boolean) => {
      clearTimeout(rest);
      listeners.dispose();
      resolve(isLoggedIn);
    };
    let output = "";
    let isQuestion = isForUser;
    let restAtPrompt = PROMPT_REST_MS;
    /** What waits for an answer, which may be shown behind it. */
    let question: string | undefined;
    const endOnceSetUp = async () => {
      await setUp;
      if (question === undefined) end(true);
    };
    let rest = setTimeout(endOnceSetUp, LONGEST_SILENCE_MS);
    const takeOutput = (text: string) => {
      clearTimeout(rest);
      output = (output + text).replace(returnBehindPrompt, "").slice(-KEPT_CHARACTERS);
      const lastText =
        output
          .split(/[\r\n]+/)
          .map(lastLineOf)
          .findLast(Boolean) ?? "";
      if (question === undefined || !lastText.startsWith(question))
        question = isQuestion(lastText) ? lastText : undefined;
      if (question !== undefined) return;
      rest = setTimeout(endOnceSetUp, lastLineOf(output) ? restAtPrompt : GREETING_REST_MS);
    };
    const takeTyping = (keys: string) => {
      // A click, as in `tmux`, begins no line.
      if (keys !== "\r" && !mouseReport.test(keys) && question === undefined) end(false);
    };
    void session.getShell().then((shell) => {
      if (shell === undefined) return;
      // What a shell runs at its start can ask for a password, but its prompt can look like the question for a name.
      isQuestion = asksForSecret;
      if (question !== undefined && !isQuestion(question)) question = undefined;
      restAtPrompt = 0;
      if (!setUp || lastLineOf(output)) void endOnceSetUp();
    });
    listeners
      .add(session.terminalApi.onTypedData.subscribe(takeTyping))
      .add(session.onShellOutput.subscribe(takeOutput))
      .add(session.onDisconnect.subscribe(() => end(false)))
      .add(session.onError.subscribe(() => end(false)));
  });
}
