// Loaded into the main process by a test: the installation is taken for one on macOS, from the website.
if (process.argv[1]?.endsWith("main-process/main.ts")) {
  const { thisMachine } = await import("#shared/node/collect-environment.ts");
  thisMachine.platform = "darwin";
  thisMachine.os = { ...thisMachine.os, release: () => "24.0.0" };
}

export {};
