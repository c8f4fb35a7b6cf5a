export const ROW_HEIGHT = 60;

/** The columns that the header and every row share: date, user, host and bookmark. */
export const logsGrid = {
  display: "grid",
  gridTemplateColumns: "140px minmax(140px, 300px) minmax(140px, 180px) minmax(250px, 1fr)",
  "@media (max-width: 900px)": { gridTemplateColumns: "140px 180px 160px minmax(100px, 1fr)" },
} as const;
