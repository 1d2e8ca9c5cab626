import { readFileSync } from "node:fs";
import { Html, html } from "./html.ts";

export type PageLanguage = "en" | "zh-CN";

/** A whole page of the product's site, in the app's own look. */
export const pageResponse = (language: PageLanguage, title: string, content: Html, status = 200): Response => {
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
${content}
</main>
</body>
</html>`;
  return new Response(page.text, {
    status,
    headers: { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" },
  });
};

const partOf = (file: string): Html => new Html(readFileSync(new URL(file, import.meta.url), "utf8"));
const logo = partOf("../../../page/styles/logo.svg");
const styles = html`${partOf("../../../page/styles/tokens.css")}${partOf("./site.css")}`;
