/** What a web view's request class does, over the given fetch. */
export const requestClassOver = (send: typeof fetch): typeof XMLHttpRequest => {
  // Has just the members that the requests here use, hence the cast at the end.
  class FetchedRequest {
    status = 0;
    responseText = "";
    onprogress = (): void => undefined;
    onload = (): void => undefined;
    onerror = (): void => undefined;
    onabort = (): void => undefined;
    readonly #headers = new Headers();
    readonly #gone = new AbortController();
    #url = "";

    open(_method: string, url: string): void {
      this.#url = url;
    }

    setRequestHeader(name: string, value: string): void {
      this.#headers.set(name, value);
    }

    send(body: string): void {
      void this.#receive(body).catch(() => {
        // An aborted fetch rejects as well, but `abort` has already called `onabort`, so a second
        // report is held back.
        if (!this.#gone.signal.aborted) this.onerror();
      });
    }

    abort(): void {
      this.#gone.abort();
      this.onabort();
    }

    async #receive(body: string): Promise<void> {
      const { signal } = this.#gone;
      const response = await send(this.#url, { method: "POST", headers: this.#headers, body, signal });
      this.status = response.status;
      // The decoder stream keeps a character whole when its bytes come in two chunks. Without a
      // body the loop is skipped and `onload` follows.
      for await (const text of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
        this.responseText += text;
        this.onprogress();
        // `onprogress` may have called `abort`; without this check `onload` could still follow.
        signal.throwIfAborted();
      }
      this.onload();
    }
  }
  return FetchedRequest as unknown as typeof XMLHttpRequest;
};
