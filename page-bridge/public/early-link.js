// Runs before the page's own script has loaded: opens the connection to main early and buffers its messages.
const mainSocket = new WebSocket(`/link/${new URLSearchParams(location.search).get("id")}`);
mainSocket.binaryType = "arraybuffer";
const earlyMessages = [];
mainSocket.onmessage = ({ data }) => earlyMessages.push(data);
Object.assign(globalThis, { mainSocket, earlyMessages });
