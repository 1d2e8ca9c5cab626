/*
 * Keeps the state of the reference list: whether it is open, what is searched, which tab and row
 * are active, and the catalog last loaded. A search changes the query, an effect then waits for a
 * pause in typing and loads, and the result is stored with the scope and query it answers. What is
 * shown is derived on each render, so an answer to an older question is not shown.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { wait } from "#engine/shared/async.ts";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { listReferences, type ReferenceCatalog, type ReferenceKind } from "./reference-items.ts";

export interface ReferenceSource {
  /** What this agent can be referred to. */
  readonly kinds: readonly ReferenceKind[];
  /**
   * The query goes along because files are looked for on the computer and are not filtered by name
   * here.
   */
  readonly loadCatalog: (query: string, signal?: AbortSignal) => Promise<ReferenceCatalog>;
}

interface OpenList {
  readonly scope: string;
  /** What is written behind the "@". */
  readonly query: string;
  readonly tab: ReferenceKind | "all";
  /**
   * May lie beyond the end once fewer items are found, so readers use the clamped value below.
   */
  readonly active: number;
}

interface Loaded extends Pick<OpenList, "scope" | "query"> {
  readonly catalog: ReferenceCatalog;
}

/** Long enough for the next key to come. */
const typingPauseMs = 180;

/** The list of what a computer has, as it is searched and walked through. With another scope it is closed. */
export const useReferenceList = (scope: string | null, { kinds, loadCatalog }: ReferenceSource) => {
  const [opened, setOpened] = useState<OpenList | null>(null);
  const [loaded, setLoaded] = useState<Loaded | null>(null);
  const request = useScopedRequest(scope ?? "");

  // A list opened in another scope counts as closed without any state being reset.
  const open = opened?.scope === scope ? opened : null;
  const query = open?.query ?? null;
  // Until the matching answer is there, the list has just the built-in browsers to show.
  const catalog = open && loaded?.scope === scope && loaded.query === query ? loaded.catalog : null;
  const items = open ? listReferences(catalog?.items ?? [], { ...open, kinds }) : [];
  const active = Math.min(open?.active ?? 0, Math.max(0, items.length - 1));

  const close = (): void => setOpened(null);
  useDismiss(open !== null, close);

  // As an effect event it sees the latest `loadCatalog`, so a new function on a render does not
  // start the load again.
  const load = useEffectEvent((wanted: string, wantedScope: string) => {
    void request.run(
      async (signal) => {
        await wait(typingPauseMs, signal);
        return await loadCatalog(wanted, signal);
      },
      (found) => setLoaded({ scope: wantedScope, query: wanted, catalog: found }),
    );
  });
  const stopLoading = useEffectEvent(() => request.drop());
  // The clean-up runs before the next query and on closing, which drops the request that is no
  // longer wanted.
  useEffect(() => {
    if (query === null || scope === null) return undefined;
    load(query, scope);
    return () => stopLoading();
  }, [query, scope]);

  return {
    isOpen: open !== null,
    tab: open?.tab ?? "all",
    items,
    active,
    loading: request.busy,
    /** As thrown. */
    error: request.error,
    warnings: catalog?.warnings ?? [],
    /** Opens it, or searches on in the same tab. */
    search: (wanted: string): void => {
      // The same query again changes nothing, so a mere caret event does not put the active row
      // back to the first. A closed list has the query null, which is why even "" opens it.
      if (scope !== null && wanted !== query) setOpened({ tab: "all", ...open, scope, query: wanted, active: 0 });
    },
    close,
    showTab: (tab: OpenList["tab"]): void => setOpened(open && { ...open, tab, active: 0 }),
    // Walks in a circle: with 5 items, one step up from 0 gives (0 - 1 + 5) % 5 = 4. The
    // `Math.max` keeps an empty list from dividing by zero, which would make the index NaN.
    step: (by: 1 | -1): void =>
      setOpened(open && { ...open, active: (active + by + items.length) % Math.max(1, items.length) }),
  };
};
