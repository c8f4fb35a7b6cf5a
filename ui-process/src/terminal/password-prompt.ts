/** What `sudo`, `su` and other programs call a password in their translations, without the endings that vary. */
const passwordWords = [
  "pass(?:word|phrase|wort|ord)|kennwort|adgangskod|lösenord|wachtwoord|mot de passe|phrase secrète|contrase[ñn]|contrasinal",
  "contrasigno|kontrasenyas|senha|palavra-passe|paroo?l|pasahitz|pasvort|hasł|hesl|jelsz|salasana|lozink|šifr|geslo",
  "slaptažod|şifrə|mật khẩu|\\bsandi\\b|focal faire|iphasiwedi|συνθηματικ|κωδικ|парол|лозинк|პაროლ|סיסמ|ססמ|كلمة (?:ال)?سر",
  "كلمة المرور|گذرواژه|पासवर्ड|गुप्तशब्द|शब्दकूट|পাসওয়ার্ড|গুপ্তশব্দ|ਪਾਸਵਰਡ|પાસવર્ડ|ସଙ୍କେତ|கடவுச்சொல்|సంకేతపద|ಗುಪ್ತಪದ|അടയാളവാക്ക്",
  "රහස්පද|รหัสผ่าน|ཆོག་ཡིག|សម្ងាត់|密码|密碼|パスワード|암호|비밀번호",
];
const password = new RegExp(passwordWords.join("|").normalize("NFC"), "iu");
const questionOfSudo = /^\[(?:sudo|судо)[\]:]/u;

/** Whether the last line on a screen asks for a password. */
export const isPasswordPrompt = (line: string): boolean =>
  /[:：៖]\s*$/u.test(line) && (questionOfSudo.test(line) || password.test(line.normalize("NFC")));
