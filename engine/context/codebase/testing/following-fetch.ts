import type { InProcessNetwork } from "#emulators/network/in-process-network.ts";

/** Follows redirects and names the final address, as the page's own fetch does. */
export const followingFetch =
  ({ fetch }: InProcessNetwork): typeof globalThis.fetch =>
  async (input, init) => {
    let address = String(input);
    for (;;) {
      const response = await fetch(address, init);
      const next = response.status >= 300 && response.status < 400 ? response.headers.get("location") : null;
      if (!next) return Object.defineProperty(response, "url", { value: address });
      address = next;
    }
  };
