/** Puts a script before all others of a document. */
export const withFirstScript = (html: string, script: string): string =>
  /<head[^>]*>/i.test(html) ? html.replace(/<head[^>]*>/i, (head) => head + script) : script + html;
