/**
 * A fetch made of one layer that knows addresses and settings only. A request object is taken apart first and its body
 * read to bytes: a stream could not be sent again, and web views cannot send one at all.
 */
export const fetchLayer =
  (layer: (url: string, init: RequestInit) => Promise<Response>): typeof fetch =>
  async (input, init = {}) => {
    if (!(input instanceof Request || init.body instanceof ReadableStream)) return await layer(String(input), init);
    const request = new Request(input, init);
    const { url, method, headers, signal, credentials, redirect, cache } = request;
    const body = new Uint8Array(await request.arrayBuffer());
    return await layer(url, {
      method,
      headers,
      signal,
      credentials,
      redirect,
      cache,
      body: body.length > 0 ? body : null,
    });
  };
