import { endpoints } from "#shared/endpoints.ts";

/** Every page may frame the captcha; only the settings window frames the portals for feature requests. */
export function getFrameOrigins(pagePath: string): string[] {
  const portals = pagePath.includes("settings-process") ? Object.values(endpoints.featurePortals) : [];
  const origins = [endpoints.captchaMediator, ...portals].flatMap(
    (address) => URL.parse(address)?.origin ?? [],
  );
  return [...new Set(origins)];
}
