/*
 * Covers the way from typed text to a PDF in memory without a network: `parseArxivReference` is
 * called directly, and `downloadArxivPdf` gets a `fetch` that returns a prepared response. What
 * varies in the downloads is the response's address, status, headers and body, since each of them
 * can make the paper be refused. The last test goes through `importArxivAttachment`, which takes
 * no `fetch`, and so replaces the global one.
 */
import { expect, test, vi } from "vitest";
import { interceptedTarget } from "#engine/platform/web-view-http.ts";
import { downloadArxivPdf, importArxivAttachment, parseArxivReference } from "./arxiv-import.ts";
import { fileOf, pdfFile } from "./testing/sample-files.ts";

const mebibyte = 1_048_576;

// The first text loses its spaces and prefix, and its `V2` becomes `v2`. In the last, `%2F` has to
// be decoded before the path is matched, or the archive and the number would not be told apart.
test.each([
  [" arXiv: 2401.01234V2 ", "2401.01234v2"],
  ["https://arxiv.org/abs/2401.01234/", "2401.01234"],
  ["HTTPS://www.arxiv.org/PDF/2401.01234.pdf", "2401.01234"],
  ["hep-th/9901001", "hep-th/9901001"],
  ["https://arxiv.org/abs/math.GT%2F0309136", "math.GT/0309136"],
])("%j names the paper %j", (text, id) => {
  const fileName = `arxiv-${id.replace("/", "-")}.pdf`;
  expect(parseArxivReference(text)).toEqual({ id, pdfUrl: `https://arxiv.org/pdf/${id}`, fileName });
});

const linksOnly = "只支持不含参数的 arxiv.org HTTPS 论文链接";

// The long text is one character over 2,048. `%E0%A4%A` ends in half an escape, which a URL may
// contain but `decodeURIComponent` throws on.
test.each([
  ["  ", "请输入 arXiv 编号或论文链接"],
  ["x".repeat(2_049), "arXiv 链接过长"],
  ["2401.01234v0", "arXiv 编号格式无效"],
  ["http://arxiv.org/abs/2401.01234", linksOnly],
  ["https://arxiv.org.example.net/abs/2401.01234", linksOnly],
  ["https://arxiv.org/abs/2401.01234?x=1", linksOnly],
  ["https://arxiv.org/list/cs", "只支持 arXiv 的摘要页或 PDF 链接"],
  ["https://arxiv.org/abs/%E0%A4%A", "arXiv 链接路径无效"],
  ["https://", "arXiv 链接格式无效"],
])("refuses %j", (text, message) => expect(() => parseArxivReference(text)).toThrow(new Error(message)));

/**
 * A constructed `Response` has an empty `url` that cannot be assigned, so an own property is
 * defined over it.
 */
const respond = (body: BodyInit | null, url = "", init?: ResponseInit): Response =>
  Object.defineProperty(new Response(body, init), "url", { value: url });

/**
 * The paper's address is encoded whole, so that it stays a single query parameter of the bridge's
 * address.
 */
const bridge = (address: string): string =>
  `https://localhost/_capacitor_http_interceptor_?u=${encodeURIComponent(address)}`;

const download = (response: Response): Promise<unknown> =>
  downloadArxivPdf("2401.01234", { fetch: async () => response, interceptedTarget });

test.each(["", "https://arxiv.org/pdf/2401.01234", bridge("https://arxiv.org/pdf/2401.01234")])(
  "takes the paper from %j",
  async (url) => {
    expect(await download(respond(pdfFile(20), url))).toMatchObject({ id: "2401.01234", data: pdfFile(20) });
  },
);

const redirected = "arXiv 下载被重定向到非官方或不同论文地址";

// The declared size is 16 × 1,048,576 + 1 bytes while the body is small, so the header alone must
// cause the refusal. Responses without an address pass the redirect check, which lets the HTML
// page get as far as the check of its content.
test.each([
  ["another paper", redirected, () => respond(pdfFile(), "https://arxiv.org/pdf/2401.09999")],
  [
    "another host behind the bridge",
    redirected,
    () => respond(pdfFile(), bridge("https://example.org/pdf/2401.01234")),
  ],
  ["a failure", "下载 arXiv 论文失败（HTTP 503）", () => respond("", "", { status: 503 })],
  ["a page", "arXiv 返回的内容不是有效 PDF", () => respond(fileOf(["<html>"]))],
  [
    "a declared size too large",
    "arXiv PDF 超过 16MB 限制",
    () => respond(pdfFile(), "", { headers: { "content-length": "16777217" } }),
  ],
])("refuses %s", async (_, message, response) => {
  await expect(download(response())).rejects.toThrow(new Error(message));
});

test("stops reading as soon as the paper is too large", async () => {
  const cancel = vi.fn();
  // One mebibyte comes with each pull and the stream never closes, so the test can end only if
  // reading stops at the limit.
  const endless = new ReadableStream({ pull: (controller) => controller.enqueue(new Uint8Array(mebibyte)), cancel });
  await expect(download(respond(endless))).rejects.toThrow("arXiv PDF 超过 16MB 限制");
  expect(cancel).toHaveBeenCalled();
});

test("gives up on a server that does not answer", async () => {
  // Settles only through the abort signal, so without a working time limit of 5 ms the promise
  // would stay pending. The message expected is that of the timeout, not "aborted".
  const silent = (_: unknown, init?: RequestInit) =>
    new Promise<Response>((__, reject) => {
      init?.signal?.addEventListener("abort", () => reject(new Error("aborted")));
    });
  await expect(downloadArxivPdf("2401.01234", { fetch: silent, interceptedTarget }, 5)).rejects.toThrow(
    "下载 arXiv 论文超时，请检查网络后重试",
  );
});

test("an import never fails: it tells what went wrong", async () => {
  expect(await importArxivAttachment({ interceptedTarget }, "what?")).toEqual({
    files: [],
    errors: ["arXiv 编号格式无效"],
  });
  // The failing import above needs no stub, because its text is refused before a request is made.
  // The global `fetch` is looked up on each import, so a stub set now takes effect.
  vi.stubGlobal("fetch", async () => respond(pdfFile(20)));
  expect((await importArxivAttachment({ interceptedTarget }, "2401.01234")).files).toMatchObject([
    { name: "arxiv-2401.01234.pdf", kind: "pdf", size: 20 },
  ]);
  vi.unstubAllGlobals();
});
