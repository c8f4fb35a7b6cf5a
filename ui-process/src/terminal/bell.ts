/**
 * Plays a short beep that fades out, through one audio context that the first call creates and
 * later calls share.
 */
const FREQUENCY_HZ = 740;
const LENGTH_S = 0.12;
const LOUDNESS = 0.08;

let context: AudioContext | undefined;

/** Plays a short soft tone, if audio is available. */
export function playBell(): void {
  try {
    context ??= new AudioContext();
    void context.resume().catch(() => {});
    const tone = context.createOscillator();
    const volume = context.createGain();
    tone.frequency.value = FREQUENCY_HZ;
    volume.gain.setValueAtTime(LOUDNESS, context.currentTime);
    // An exponential ramp can't end at zero, so it stops just above it.
    volume.gain.exponentialRampToValueAtTime(0.0001, context.currentTime + LENGTH_S);
    tone.connect(volume).connect(context.destination);
    tone.start();
    tone.stop(context.currentTime + LENGTH_S);
  } catch {}
}
