/** For a question that is asked several times at once: an answer that was overtaken gives way to the newer one. */
export function newestOf<Answer>(ask: () => Promise<Answer>): () => Promise<Answer> {
  let turns = 0;
  let newest: { turn: number; answer: Answer } | undefined;
  return async () => {
    const turn = ++turns;
    const answer = await ask();
    if (!newest || newest.turn < turn) newest = { turn, answer };
    return newest.answer;
  };
}
