// Runs before the page's own script has loaded: the connection to main opens meanwhile, and what comes waits here.
const mainSocket = new WebSocket(`/link/${new URLSearchParams(location.search).get("id")}`);
mainSocket.binaryType = "arraybuffer";
const earlyMessages = [];
mainSocket.onmessage = ({ data }) => earlyMessages.push(data);
Object.assign(globalThis, { mainSocket, earlyMessages });
