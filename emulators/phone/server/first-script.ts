/** Puts a script before all others of a document. */
export const withFirstScript = (html: string, script: string): string =>
  /<head\b[^>]*>/i.test(html) ? html.replace(/<head\b[^>]*>/i, (head) => head + script) : script + html;
