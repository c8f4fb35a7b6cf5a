import assert from "node:assert/strict";
import { test } from "node:test";
import { deriveStrategy } from "../specs/strategy.ts";
import { listSuggestions } from "./list-suggestions.ts";
import type { AutocompleteSuggestion, SuggestionMatch } from "./suggestion.ts";
import { SuggestionsDb } from "./suggestions-db.ts";

const history = (ratings: Record<string, number>) =>
  Object.entries(ratings).map(
    ([name, rating]): AutocompleteSuggestion => ({ type: "history", name, meta: { rating } }),
  );

const snippets = (scripts: Record<string, string>) =>
  Object.entries(scripts).map(
    ([name, description]): AutocompleteSuggestion => ({ type: "snippet", name, description }),
  );

const namesOf = (rows: SuggestionMatch[]) => rows.map(({ item }) => String(item.name));

const list = async (db: SuggestionsDb, line: string, offersGeneration = true) =>
  namesOf(listSuggestions(db, await deriveStrategy(line, async () => undefined), offersGeneration));

test("snippets come before past commands, which are ranked by use and then by closeness", async () => {
  const db = new SuggestionsDb()
    .setItems(
      "history",
      history({ "sudo make": 1, "make install": 1, "make all": 1, make: 9, "cmake .": 5, ls: 9 }),
    )
    .setItems("snippet", snippets({ Build: "make -j8", "Remake it": "true", Other: "true" }));
  assert.deepEqual(await list(db, "make"), [
    "Remake it",
    "Build",
    "cmake .",
    "make all",
    "make install",
    "sudo make",
  ]);
  assert.deepEqual(namesOf(db.search({ sentence: " MAKE A " }, { include: ["history"] })), ["make all"]);
});

test("every kind but snippets ends at 50 rows, and keeps its best ones", () => {
  const many = Array.from({ length: 80 }, (_, index) => `echo ${index}`);
  const db = new SuggestionsDb()
    .setItems(
      "history",
      history({ ...Object.fromEntries(many.map((name) => [`x ${name}`, 1])), "echo last": 1 }),
    )
    .setItems("snippet", snippets(Object.fromEntries(many.map((name) => [name, ""]))));
  const found = (kind: "history" | "snippet") =>
    namesOf(db.search({ sentence: "echo" }, { include: [kind] }));
  assert.deepEqual(
    [found("history").length, found("history")[0], found("snippet").length],
    [50, "echo last", 80],
  );
});

test("a path is found by what follows its last slash: beginnings first, hidden files last", () => {
  const names = ["unread", ".readme", "Readme", "read", "read10", "read9", "other"];
  const db = new SuggestionsDb().setItems(
    "filepath",
    names.map((name) => ({ type: "filepath", name })),
  );
  const rows = db.search({ sentence: "", lastWord: "docs/read" });
  assert.deepEqual(namesOf(rows), ["read9", "read10", "Readme", "unread", ".readme"]);
  assert.deepEqual(rows[3]!.matches, [{ key: "name", value: "unread", indices: [[2, 5]] }]);
});

test("an empty line lists three frequent commands that are worth choosing, else what there is", async () => {
  const db = new SuggestionsDb().setItems("history", history({ ls: 9, pwd: 3 }));
  assert.deepEqual(await list(db, ""), ["ls", "pwd"]);
  db.setItems("history", history({ ls: 9, "git diff": 2, "git log": 2, "git status": 7, "git push": 1 }));
  assert.deepEqual(await list(db, ""), ["Frequent commands", "git status", "git diff", "git log"]);
});

test("a command is offered to be generated only for a line that nothing matches", async () => {
  const db = new SuggestionsDb();
  assert.deepEqual(
    [await list(db, "free space"), await list(db, "free space", false), await list(db, "")],
    [["Generate a command"], [], []],
  );
});
