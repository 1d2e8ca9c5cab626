import { useLanguage } from "#engine/language/use-language.ts";
import { revealPart } from "./reveal-part.ts";

/** A page that the computer wrote. Nothing in it runs, and nothing is fetched for it. */
export const UsageReport = ({ html }: { readonly html: string }) => {
  const { t } = useLanguage();
  return (
    <iframe
      ref={revealPart}
      className="usage-report"
      title={t("会话使用报告", "Chat usage report")}
      sandbox=""
      srcDoc={sealing + html}
    />
  );
};

const sealing = `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; form-action 'none'; base-uri 'none'">`;
