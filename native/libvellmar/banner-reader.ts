const MOST_LINES = 200;
const MOST_BYTES = 32 * 1024;

/**
 * Gives the lines of a server's banners, as far as they are worth showing: each one costs the window a redraw. The
 * limits hold for the whole log-in, since a server may send any number of banners.
 */
export function bannerReader(): (banner: string) => string[] {
  let [linesLeft, bytesLeft] = [MOST_LINES, MOST_BYTES];
  return (banner) => {
    if (bytesLeft === 0) return [];
    const bytes = Buffer.from(banner).subarray(0, bytesLeft);
    // As a stream, so that a character that the limit has cut in two is left out.
    const text = new TextDecoder().decode(bytes, { stream: true });
    const lines = text.trimEnd().split(/\r?\n/, linesLeft);
    bytesLeft -= bytes.length;
    linesLeft -= lines.length;
    return lines;
  };
}
