const loopbackNames = ["127.0.0.1", "localhost", "[::1]"];

export const isLoopback = ({ hostname }: URL): boolean => loopbackNames.includes(hostname);

/** Whether nobody on the way can read or change what an address answers: it uses TLS, or is on this machine. */
export function isProtectedAddress(address: string | URL): boolean {
  const url = URL.parse(address);
  return url?.protocol === "https:" || (url?.protocol === "http:" && isLoopback(url));
}
