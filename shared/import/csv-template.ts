export const CSV_COLUMNS = [
  "Groups",
  "Label",
  "Tags",
  "Hostname/IP",
  "Protocol",
  "Port",
  "Username",
  "Password",
] as const;

export const CSV_TEMPLATE_NAME = "vellmar_import.csv";

export const CSV_TEMPLATE = [
  CSV_COLUMNS.join(","),
  'Production/Web,Web server,"web,eu",web.example.com,ssh,22,deploy,',
  ",Router,network,192.0.2.1,telnet,23,admin,",
  "",
].join("\r\n");
