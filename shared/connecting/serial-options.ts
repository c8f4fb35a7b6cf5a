export interface SerialOptions {
  /** The device, such as "/dev/ttyUSB0". */
  path: string;
  baudRate?: number | null;
  dataBits?: 5 | 6 | 7 | 8 | null;
  stopBits?: 1 | 1.5 | 2 | null;
  parity?: "none" | "even" | "odd" | "mark" | "space" | null;
  controlFlow?: "none" | "rtscts" | "xonxoff" | "dsrdtr" | null;
  charset?: string | null;
}
