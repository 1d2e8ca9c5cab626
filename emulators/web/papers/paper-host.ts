import type { EmulatedHost } from "#emulators/network/emulated-host.ts";
import { arxivHost } from "#engine/shared/build-settings.ts";

/** A site of papers. It has each one whose number is right, and every one is long. For tests alone. */
export const createPaperHost = (): EmulatedHost => ({
  name: "papers",
  origins: [`https://${arxivHost}`],
  handle: async (request) => {
    const { origin, pathname, search } = new URL(request.url);
    const [, id, extension] = /^\/pdf\/(\d{4}\.\d{4,5}(?:v\d+)?)(\.pdf)?$/.exec(pathname) ?? [];
    if (!id) return new Response("<!DOCTYPE html><title>Not found</title>", { status: 404, headers: pageHeaders });
    if (extension || search) return new Response(null, { status: 301, headers: { location: `${origin}/pdf/${id}` } });
    // Only the name of the file tells which version it is; its length comes with no header.
    const version = /v\d+$/.test(id) ? id : `${id}v1`;
    return new Response(paper.stream(), {
      headers: {
        "content-type": "application/pdf",
        "content-disposition": `inline; filename="${version}.pdf"`,
        "access-control-allow-origin": "*",
      },
    });
  },
});

const pageHeaders = { "content-type": "text/html; charset=utf-8" };
const paper = new Blob(["%PDF-1.7\n", new Uint8Array(12_000_000).fill(0x20), "\n%%EOF\n"]);
