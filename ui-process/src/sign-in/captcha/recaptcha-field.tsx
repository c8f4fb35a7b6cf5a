import { type Ref, useEffect, useImperativeHandle, useRef, useState } from "react";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { AUTH_MODULE } from "#shared/channels.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { ReCaptchaError } from "../sign-in-errors.ts";
import { getOutsideServices, useOutsideServices } from "../use-outside-services.ts";
import { waitForMessage } from "./wait-for-message.ts";

export interface ReCaptchaApi {
  /** Empty where no captcha page is set up. Rejects with a `ReCaptchaError`. */
  getToken(): Promise<string>;
}

const LOAD_PATIENCE_MS = 30_000;
const ANSWER_PATIENCE_MS = 300_000;
const answerTypes = ["callback", "expired-callback", "error-callback"];

const useStyles = defineStyles()({
  frame: {
    position: "fixed",
    right: 0,
    bottom: 0,
    zIndex: 10_000,
    width: 0,
    height: 0,
    border: "none",
    // With another scheme than its page's, the browser would paint the frame opaque.
    colorScheme: "light",
  },
  visible: { width: "100%", height: "100%" },
});

const newFrame = () => ({ key: crypto.randomUUID(), loaded: Promise.withResolvers<boolean>() });

/** A hidden frame with the page that runs the captcha. It covers the window while a token is being obtained. */
export function ReCaptchaField({ apiRef }: { apiRef: Ref<ReCaptchaApi> }) {
  const { classes, cx } = useStyles();
  const address = useOutsideServices()?.captchaMediator;
  const [frame, setFrame] = useState(newFrame);
  const [isVisible, setVisible] = useState(false);
  const element = useRef<HTMLIFrameElement>(null);
  const cancelWait = useRef<() => void>(undefined);
  useEffect(() => () => cancelWait.current?.(), []);

  const latestFrame = useRef(frame);
  const wasDown = useRef(false);

  const replaceFrame = () => {
    latestFrame.current = newFrame();
    setFrame(latestFrame.current);
  };
  const failWithNewFrame = (message: string): never => {
    replaceFrame();
    throw new ReCaptchaError(message);
  };
  const runCaptcha = async (origin: string): Promise<string> => {
    const { loaded } = latestFrame.current;
    const patience = setTimeout(() => loaded.resolve(false), LOAD_PATIENCE_MS);
    const isLoaded = await loaded.promise;
    clearTimeout(patience);
    const page = element.current?.contentWindow;
    if (!isLoaded || !page) return failWithNewFrame("Couldn't load reCAPTCHA");
    const { answer, cancel } = waitForMessage(origin, answerTypes, ANSWER_PATIENCE_MS);
    cancelWait.current = cancel;
    page.postMessage({ type: "execute-recaptcha" }, origin);
    const { type, token } = await answer.catch(() =>
      failWithNewFrame("Timed out waiting for reCAPTCHA resolution, please try again"),
    );
    if (type === "expired-callback") failWithNewFrame("reCAPTCHA response has expired, please try again");
    if (type === "callback" && typeof token === "string") return token;
    throw new ReCaptchaError("reCAPTCHA encountered an error, please try again");
  };
  useImperativeHandle(apiRef, () => ({
    async getToken() {
      const { captchaMediator } = await getOutsideServices();
      if (!captchaMediator) return "";
      // A frame reports "loaded" for the browser's error page, too, which would then cover the window for minutes.
      const isThere = await isCaptchaPageThere();
      if (wasDown.current) replaceFrame();
      wasDown.current = !isThere;
      if (!isThere) throw new ReCaptchaError("Couldn't load reCAPTCHA");
      setVisible(true);
      return runCaptcha(new URL(captchaMediator).origin).finally(() => setVisible(false));
    },
  }));

  if (!address) return null;
  return (
    <iframe
      key={frame.key}
      ref={element}
      title="ReCaptcha"
      src={address}
      sandbox="allow-same-origin allow-scripts allow-popups"
      referrerPolicy="no-referrer"
      tabIndex={isVisible ? 0 : -1}
      className={cx(classes.frame, isVisible && classes.visible)}
      onLoad={() => frame.loaded.resolve(true)}
    />
  );
}

const isCaptchaPageThere = () => loadFromBridge(AUTH_MODULE).isCaptchaPageThere();
