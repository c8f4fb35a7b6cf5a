// Loaded into the main process by a test: the installation is taken for a snap, which runs in a sandbox.
if (process.argv[1]?.endsWith("main-process/main.ts")) {
  const { execPath } = process;
  process.execPath = "/snap/vellmar/current/node";
  await import("#shared/node/collect-environment.ts");
  process.execPath = execPath;
}

export {};
