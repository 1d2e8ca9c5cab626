/** Keeps the late answer to an earlier question from replacing the answer to a later one. */
export class AnswerOrder {
  #asked = 0;
  #taken = 0;

  /** Called with the question. What it gives is called with the answer, and tells whether that may be taken. */
  ask(): () => boolean {
    this.#asked += 1;
    const turn = this.#asked;
    return () => {
      this.#taken = Math.max(this.#taken, turn);
      return this.#taken === turn;
    };
  }

  /** Something has changed that the answers still on their way may not know of. */
  dropAwaited(): void {
    this.ask()();
  }
}
