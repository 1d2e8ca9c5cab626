/*
 * Fills one HTML shell with a title, a text and optional markup, and returns it as an uncached
 * response. The logo and both style sheets are read from disk once, while the module loads, and
 * written into each page, so a page needs no further request for them. A file that cannot be read
 * therefore fails the import, not a single response.
 */
import { readFileSync } from "node:fs";
import type { Language } from "#engine/shared/language-choice.ts";
import { Html, html } from "./html.ts";

export interface SitePage {
  readonly title: string;
  readonly text: string;
  readonly content?: Html;
  readonly status?: number;
}

/** A whole page of the product's site, in the app's own look. */
export const pageResponse = (
  language: Language,
  { title, text, content = html``, status = 200 }: SitePage,
): Response => {
  const page = html`<!doctype html>
<html lang="${language}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover">
<title>${title} · Mossferry</title>
<link rel="icon" href="data:image/svg+xml,${encodeURIComponent(logo.text)}">
<script>document.documentElement.dataset.theme = matchMedia("(prefers-color-scheme: light)").matches ? "light" : "dark"</script>
<style>${styles}</style>
</head>
<body>
<main class="site">
<header class="site-head"><span aria-hidden="true">${logo}</span>Mossferry</header>
<h1>${title}</h1>
<p class="site-text">${text}</p>
${content}
</main>
</body>
</html>`;
  return new Response(page.text, {
    status,
    headers: { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" },
  });
};

/**
 * The file's text becomes an `Html` piece because a plain string would be escaped by `html`, which
 * would break the SVG and the quotes in the CSS.
 */
const partOf = (file: string): Html => new Html(readFileSync(new URL(file, import.meta.url), "utf8"));
const logo = partOf("../../../page/styles/logo.svg");
const styles = html`${partOf("../../../page/styles/tokens.css")}${partOf("./site.css")}`;
