import { Link } from "../link/link.ts";
import { webSocketChannel } from "../link/web-socket-channel.ts";

declare global {
  var countAnswers: (connections: number) => Promise<number>;
}

/** Opens many connections one after another, and sends on each as soon as it is open. */
globalThis.countAnswers = async (connections) => {
  let answers = 0;
  for (let number = 0; number < connections; number++) {
    const link = new Link(webSocketChannel(new WebSocket("/ipc/child")));
    const answer = link.use<{ echo(value: number): number }>("echo").echo(number);
    const isLost = new Promise((resolve) => setTimeout(resolve, 5000));
    if ((await Promise.race([answer, isLost])) === number) answers++;
    link.close();
  }
  return answers;
};
