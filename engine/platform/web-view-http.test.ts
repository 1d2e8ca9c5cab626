/*
 * Checks how the web view's own fetch and request class are kept usable beside the bridge's, how
 * intercepted addresses are decoded, and when the app's user agent is sent. Plain objects stand
 * for what the bridge leaves on the page, and an empty one stands for a plain browser.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { introducedFetch, type KeptHttp, keptWebViewHttp } from "./web-view-http.ts";

test("the kept request class keeps its methods when the bridge rewrites those of the page's class", () => {
  class PageRequest {
    open(): string {
      return "web view";
    }
    send(): string {
      return "web view";
    }
  }
  const { prototype } = PageRequest;
  // Class methods are not enumerable, so the spread copies none of them, and `open` and `send`
  // have to be named.
  const kept = { ...prototype, open: prototype.open, send: prototype.send, fullObject: PageRequest };
  const { webViewXhr } = keptWebViewHttp({ CapacitorWebXMLHttpRequest: kept } as unknown as KeptHttp);
  // The rewrite comes after the class was derived. A subclass that merely inherited would now
  // answer "native"; this one has its own copies.
  prototype.open = () => "native";

  const request = webViewXhr && new webViewXhr();
  expect(request?.open("GET", "/")).toBe("web view");
  expect(request).toBeInstanceOf(PageRequest);
});

test("the kept fetch may be called as a method", async () => {
  const ownFetch = async function (this: unknown): Promise<Response> {
    // Mimics a browser's fetch, which refuses a foreign `this`; the call below passes `http` as
    // `this`.
    if (this !== globalThis) throw new TypeError("Illegal invocation");
    return new Response("streamed");
  };
  const http = keptWebViewHttp({ CapacitorWebFetch: ownFetch });
  expect(await (await http.webViewFetch?.("/"))?.text()).toBe("streamed");
});

test.each([
  ["https://localhost/_capacitor_http_interceptor_?u=https%3A%2F%2Farxiv.org%2Fpdf%2F1", "https://arxiv.org/pdf/1"],
  ["capacitor://localhost/_capacitor_http_interceptor_?u=https%3A%2F%2Fgithub.com%2F", "https://github.com/"],
  ["https://localhost/_capacitor_http_interceptor_", ""],
  ["https://localhost/index.html?u=https%3A%2F%2Farxiv.org%2F", null],
  ["https://example.org/_capacitor_http_interceptor_?u=https%3A%2F%2Farxiv.org%2F", null],
])("%s carries a request for %j", (address, target) =>
  expect(keptWebViewHttp({}).interceptedTarget(new URL(address))).toBe(target),
);

test("the app introduces itself through the bridge, and sends no further header from a plain browser", async () => {
  const send = vi.fn<typeof fetch>(async () => new Response());
  vi.stubGlobal("fetch", send);
  // Later tests would otherwise find the mock as their global fetch.
  onTestFinished(() => void vi.unstubAllGlobals());
  // First a phone, then a plain browser: the presence of a kept fetch alone decides whether the
  // header is added.
  for (const http of [keptWebViewHttp({ CapacitorWebFetch: send }), keptWebViewHttp({})]) {
    await introducedFetch(http)("https://gitee.com/", { headers: { accept: "application/zip" } });
  }
  // `Headers` accepts both the plain object and the rebuilt instance, and gives names in lower
  // case.
  const sent = send.mock.calls.map(([, init]) => Object.fromEntries(new Headers(init?.headers)));
  const accept = "application/zip";
  expect(sent).toEqual([{ accept, "user-agent": expect.stringMatching(/^Mossferry\/\d/) }, { accept }]);
});
