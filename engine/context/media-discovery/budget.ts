/** So many calls to others. What is taken from a part of a budget is taken from the whole too. */
export class Budget {
  readonly #whole: Budget | undefined;
  #left: number;

  constructor(limit: number, whole?: Budget) {
    this.#left = limit;
    this.#whole = whole;
  }

  get left(): number {
    return Math.min(this.#left, this.#whole?.left ?? this.#left);
  }

  /** False when nothing is left. */
  take(): boolean {
    if (this.left <= 0) return false;
    this.#left -= 1;
    this.#whole?.take();
    return true;
  }
}
