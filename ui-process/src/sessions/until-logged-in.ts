import type { Stream } from "#shared/event-stream.ts";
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

const englishNames = "(?:login(?: as| id| name)?|user(?: ?(?:name|id))?|account(?: name)?)";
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
 * for the answers. Settles when it turns out to be a shell, or asks for something else, and the user is not typing a
 * line there; the result is false if the session ends before that.
 */
export function untilLoggedIn(session: Session): Promise<boolean> {
  return new Promise((resolve) => {
    const listeners = new DisposableStore();
    const end = (isLoggedIn: boolean) => {
      clearTimeout(rest);
      listeners.dispose();
      resolve(isLoggedIn);
    };
    let rest = setTimeout(end, LONGEST_SILENCE_MS, true);
    let output = "";
    let isTyping = false;
    const takeOutput = (text: string) => {
      clearTimeout(rest);
      output = (output + text).slice(-KEPT_CHARACTERS);
      if (text.includes("\n")) isTyping = false;
      const lastText =
        output
          .split(/[\r\n]+/)
          .map(lastLineOf)
          .findLast(Boolean) ?? "";
      if (isTyping || isForUser(lastText)) return;
      rest = setTimeout(end, lastLineOf(output) ? PROMPT_REST_MS : GREETING_REST_MS, true);
    };
    const takeTyping = (keys: string) => {
      clearTimeout(rest);
      isTyping = !keys.endsWith("\r");
      if (!isTyping) rest = setTimeout(end, LONGEST_SILENCE_MS, true);
    };
    // A line that the user has begun by then must not run with the script in it.
    void session.getShell().then((shell) => shell !== undefined && !isTyping && end(true));
    listeners
      .add(session.terminalApi.onTypedData.subscribe(takeTyping))
      .add(session.onShellOutput.subscribe(takeOutput))
      .add(session.onDisconnect.subscribe(() => end(false)))
      .add(session.onError.subscribe(() => end(false)));
  });
}
