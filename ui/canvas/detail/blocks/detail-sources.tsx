import { useLanguage } from "#engine/language/use-language.ts";
import type { SourceLink } from "#engine/shared/event-hub.ts";
import { groupBy } from "#engine/shared/group-by.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import "./detail-sources.css";

/** The web pages that an answer rests on. */
export const DetailSources = ({ sources }: { readonly sources: readonly SourceLink[] }) => {
  const { t } = useLanguage();
  // A card can come from any device of the account, with any address in it.
  const pages = dedupeSourcesByUrl(sources).filter(({ url }) => /^https?:\/\//i.test(url));
  if (pages.length === 0) return null;
  return (
    <div className="sources">
      <p>
        <ActionIcon kind="globe" colorful />
        {t(`引用来源(${pages.length})`, `Sources (${pages.length})`)}
      </p>
      {pages.map(({ url, title }, index) => (
        <a key={url} href={url} title={url} target="_blank" rel="noopener noreferrer">
          <i>{index + 1}.</i> <span className="one-line">{title || url}</span>
        </a>
      ))}
    </div>
  );
};

const dedupeSourcesByUrl = (sources: readonly SourceLink[]): readonly SourceLink[] =>
  [...groupBy(sources, ({ url }) => url).values()].flatMap((sameUrl) => sameUrl.slice(0, 1));
