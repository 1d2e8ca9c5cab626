/** Keeps the late result of an earlier request from replacing that of a later one. */
export class RequestOrder {
  #begun = 0;
  #taken = 0;

  /** Called with the request. Returns what is to be called with the result, and tells whether that may be taken. */
  begin(): () => boolean {
    this.#begun += 1;
    const turn = this.#begun;
    return () => {
      this.#taken = Math.max(this.#taken, turn);
      return this.#taken === turn;
    };
  }

  /** Something has changed that the requests still on their way may not know of. */
  invalidate(): void {
    this.begin()();
  }
}
