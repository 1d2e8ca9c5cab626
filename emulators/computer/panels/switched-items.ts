/** What the phone has switched on and off in panels. Forgotten when the computer's app ends. */
export class SwitchedItems {
  readonly #statuses = new Map<string, string>();

  /** "all" stands for every item that is not named. */
  switch(panel: string, id: string, status: string): void {
    if (id === "all")
      for (const key of this.#statuses.keys()) if (key.startsWith(`${panel}/`)) this.#statuses.delete(key);
    this.#statuses.set(`${panel}/${id}`, status);
  }

  statusOf(panel: string, id: string): string | undefined {
    return this.#statuses.get(`${panel}/${id}`) ?? this.#statuses.get(`${panel}/all`);
  }
}
