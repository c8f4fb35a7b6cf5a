// Loaded into the main process by a test: the installation is taken for a snap, which runs in a sandbox.
if (process.argv[1]?.endsWith("main-process/main.ts")) {
  const { thisMachine } = await import("#shared/node/collect-environment.ts");
  thisMachine.exePath = "/snap/vellmar/current/node";
}

export {};
