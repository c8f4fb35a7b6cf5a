/*
 * Builds the icons of the Keyloom screens from Material Design paths. The large emblems head a
 * screen and the small icons sit beside text; most go through one helper that fills the path with
 * the blue to purple gradient.
 */
import {
  mdiAccountOutline,
  mdiAlertOutline,
  mdiCheckCircle,
  mdiEyeOffOutline,
  mdiFaceRecognition,
  mdiFingerprint,
  mdiLaptop,
  mdiLockOutline,
  mdiMicrosoftWindows,
  mdiRefresh,
  mdiShieldKeyOutline,
  mdiTrashCanOutline,
  mdiUsbFlashDriveOutline,
} from "@mdi/js";
import { createIcon, createPathIcon } from "../../kit/index.ts";

const LARGE = 64;

/**
 * The paths are drawn on a grid of 24 units, and this view box trims one unit from each side: at a
 * size of 64, a unit takes 64 / 22, about 2.9 pixels, instead of 2.7. The `fill` must refer to the
 * same `id("fill")` as the gradient, or the path loses its colour.
 */
const createGradientIcon = (name: string, path: string, size: number) =>
  createIcon(name, { width: size, height: size, viewBox: "1 1 22 22" }, (id) => (
    <>
      <linearGradient id={id("fill")} x2="1" y2="1">
        <stop stopColor="var(--keyloom-color-blue)" />
        <stop offset="1" stopColor="var(--keyloom-color-purple)" />
      </linearGradient>
      <path d={path} fill={`url(#${id("fill")})`} />
    </>
  ));

export const KeyloomLogo = createGradientIcon("KeyloomLogo", mdiShieldKeyOutline, LARGE);
export const PersonEmblem = createGradientIcon("PersonEmblem", mdiAccountOutline, LARGE);
export const FingerprintEmblem = createGradientIcon("FingerprintEmblem", mdiFingerprint, LARGE);
export const SecurityKeyEmblem = createGradientIcon("SecurityKeyEmblem", mdiUsbFlashDriveOutline, LARGE);
export const PadlockEmblem = createGradientIcon("PadlockEmblem", mdiLockOutline, LARGE);
export const DeletionEmblem = createGradientIcon("DeletionEmblem", mdiTrashCanOutline, LARGE);
/**
 * Red and without a gradient, so it bypasses the helper and shows the whole grid of 24 units.
 */
export const FailureEmblem = createIcon(
  "FailureEmblem",
  { width: LARGE, height: LARGE, viewBox: "0 0 24 24" },
  <path d={mdiAlertOutline} fill="var(--red)" />,
);

export const FingerprintIcon = createGradientIcon("FingerprintIcon", mdiFingerprint, 16);
export const FaceIcon = createGradientIcon("FaceIcon", mdiFaceRecognition, 16);
export const WindowsHelloIcon = createGradientIcon("WindowsHelloIcon", mdiMicrosoftWindows, 16);
export const GradientCheckIcon = createGradientIcon("GradientCheckIcon", mdiCheckCircle, 18);
export const GreyCheckIcon = createPathIcon("GreyCheckIcon", mdiCheckCircle, 16);
export const RefreshIcon = createPathIcon("RefreshIcon", mdiRefresh, 12);
export const DeviceBoundIcon = createPathIcon("DeviceBoundIcon", mdiLaptop);
export const NotSharedIcon = createPathIcon("NotSharedIcon", mdiEyeOffOutline);
