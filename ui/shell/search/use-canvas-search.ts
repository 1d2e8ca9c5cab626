import { useEffect, useMemo, useState } from "react";
import { useAppStore } from "#ui/store/app-store.ts";
import { type SearchOutcome, type SearchRequest, searchCanvases } from "./search-canvases.ts";

/** So long after the last key the search begins. */
const typingMs = 250;
const nothing: SearchOutcome = { results: [], isPartial: false };

/** What the request finds, in the canvases of the scope or with null in all; each change of either starts afresh. */
export const useCanvasSearch = (request: SearchRequest, scope: readonly string[] | null) => {
  const { query, titles, fields } = request;
  const canvases = useSearchedCanvases(scope);
  const [retries, setRetries] = useState(0);
  const isWanted = query.trim() !== "" && (titles || fields.length > 0);
  // Its identity is that of the search.
  const search = useMemo(
    () => (isWanted ? { canvases, query, titles, fields, retries } : null),
    [isWanted, canvases, query, titles, fields, retries],
  );
  const [found, setFound] = useState<{ readonly search: typeof search; readonly outcome: SearchOutcome }>();

  useEffect(() => {
    if (!search) return undefined;
    const replaced = new AbortController();
    const run = async (): Promise<void> => {
      const outcome = await searchCanvases(search.canvases, search, replaced.signal);
      if (!replaced.signal.aborted) setFound({ search, outcome });
    };
    const timer = setTimeout(run, typingMs);
    return () => {
      clearTimeout(timer);
      replaced.abort();
    };
  }, [search]);

  const isFound = found !== undefined && found.search === search;
  return {
    ...(isFound ? found.outcome : nothing),
    searching: search !== null && !isFound,
    retry: () => setRetries((count) => count + 1),
  };
};

/** A canvas that moves up in the list or gets another time is no reason to search again. */
const useSearchedCanvases = (scope: readonly string[] | null) => {
  const canvases = useAppStore((state) => state.canvases);
  const listed = canvases
    .filter(({ id }) => scope === null || scope.includes(id))
    .map(({ id, title }) => ({ id, title }));
  const key = JSON.stringify(listed);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key says all that the list does
  return useMemo(() => listed, [key]);
};
