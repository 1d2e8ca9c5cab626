/*
 * Turns the state of a card's picture search into a coloured line or a short mark. Both components
 * share one hook that reads the search from the app store, and both draw nothing when the card has
 * no search.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import type { MediaSearchStatus } from "#ui/store/app-state.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { type SearchLook, searchLooks } from "../../card/media-search-looks.ts";

/**
 * Reasons that are absent here keep the general line of a failed search.
 */
const failureLines: Partial<Record<NonNullable<MediaSearchStatus["reason"]>, SearchLook["line"]>> = {
  timeout: ["图片查找超时，请稍后重试", "Image search timed out; try again later"],
  rate_limited: ["图片服务暂时繁忙，请稍后重试", "The image service is busy; try again later"],
  network: ["无法连接图片服务，请稍后重试", "Could not reach the image service; try again later"],
  persist: ["图片检索结果保存失败", "Could not save the image-search result"],
};

/** Under an answer: how the search for its pictures stands. */
export const ImageSearchStatus = ({ nodeId }: { readonly nodeId: string }) => {
  const look = useSearchLook(nodeId);
  return (
    look && (
      <p className="detail-image-search" role="status" aria-live="polite">
        <SearchState tone={look.tone} text={look.line} />
      </p>
    )
  );
};

/** The same in two or three words, for the line under the header. */
export const ImageSearchMark = ({ nodeId }: { readonly nodeId: string }) => {
  const look = useSearchLook(nodeId);
  return look && <SearchState tone={look.tone} text={look.mark} />;
};

const useSearchLook = (nodeId: string): SearchLook | undefined => {
  const search = useAppStore(({ mediaSearchStatusByNodeId }) => mediaSearchStatusByNodeId.get(nodeId));
  const look = search && searchLooks[search.status];
  // A reason counts only while the status is "failed".
  const failureLine = search?.status === "failed" && search.reason && failureLines[search.reason];
  // Only the long line is replaced. With "timeout" the tone and the short mark stay those of any
  // failed search.
  return look && failureLine ? { ...look, line: failureLine } : look;
};

/**
 * The pulse is tied to the tone "sky", not to a status, so a look that takes this tone also
 * pulses.
 */
const SearchState = ({ tone, text }: { readonly tone: SearchLook["tone"]; readonly text: SearchLook["line"] }) => {
  const { t } = useLanguage();
  return (
    <span className="detail-state" data-tone={tone}>
      {tone === "sky" && <i className="pulse" />}
      {t(...text)}
    </span>
  );
};
