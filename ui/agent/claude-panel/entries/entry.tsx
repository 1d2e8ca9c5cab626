import type { ReactNode } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { commandPanelLabel } from "#engine/remote/commands/panel-labels.ts";
import type { ClaudePanelItem } from "../panel-records.ts";

interface EntryProps {
  readonly item: ClaudePanelItem;
  readonly title?: ReactNode;
  /** `entry-actions`. */
  readonly children?: ReactNode;
}

export const Entry = ({ item: { id, title, status, detail }, title: head, children }: EntryProps) => {
  const { language } = useLanguage();
  return (
    <>
      <div className="entry-head">
        {head ?? <b>{title || id}</b>}
        {status && (
          <span className="chip" data-tone={statusTones.get(status) ?? "neutral"}>
            {commandPanelLabel(status, language)}
          </span>
        )}
      </div>
      {detail && <p className="entry-text">{detail}</p>}
      {children}
    </>
  );
};

/** The same id can be listed once for each scope. */
export const entryKey = ({ id, scope = "" }: ClaudePanelItem): string => `${scope} ${id}`;

/** What works, what runs or can be had, what waits for the user, what has failed. */
const statusTones: ReadonlyMap<string, string> = new Map([
  ...["enabled", "connected", "completed"].map((status) => [status, "green"] as const),
  ...["available", "running", "pending", "connecting"].map((status) => [status, "sky"] as const),
  ["needs-auth", "amber"],
  ["failed", "red"],
]);
