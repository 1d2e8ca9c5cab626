import { useLanguage } from "#engine/language/use-language.ts";
import type { MediaSearchStatus } from "#ui/store/app-state.ts";
import { useAppStore } from "#ui/store/app-store.ts";

type Text = readonly [chinese: string, english: string];

interface SearchLook {
  readonly tone: "sky" | "amber" | "red";
  readonly mark: Text;
  readonly line: Text;
}

/** A search that has not begun, or whose pictures are in place, has nothing to say. */
const looks: Partial<Record<MediaSearchStatus["status"], SearchLook>> = {
  searching: {
    tone: "sky",
    mark: ["正在找图", "Finding images"],
    line: ["正在查找相关图片…", "Finding relevant images…"],
  },
  ready: {
    tone: "sky",
    mark: ["图片已就绪", "Image ready"],
    line: ["图片已找到，正在放到相关段落…", "Image found; placing it near the relevant paragraph…"],
  },
  empty: {
    tone: "amber",
    mark: ["未找到合适图片", "No suitable image found"],
    line: ["没有找到足够相关的图片", "No sufficiently relevant image was found"],
  },
  failed: {
    tone: "red",
    mark: ["图片查找失败", "Image search failed"],
    line: ["图片查找失败，请稍后重试", "Image search failed; try again later"],
  },
};

const failureLines: Partial<Record<NonNullable<MediaSearchStatus["reason"]>, Text>> = {
  timeout: ["图片查找超时，请稍后重试", "Image search timed out; try again later"],
  rate_limited: ["图片服务暂时繁忙，请稍后重试", "The image service is busy; try again later"],
  network: ["无法连接图片服务，请稍后重试", "Could not reach the image service; try again later"],
  persist: ["图片检索结果保存失败", "Could not save the image-search result"],
};

/** Under an answer: how the search for its pictures stands. */
export const ImageSearchStatus = ({ cardId }: { readonly cardId: string }) => {
  const look = useSearchLook(cardId);
  return (
    look && (
      <p className="detail-image-search" role="status" aria-live="polite">
        <SearchState tone={look.tone} text={look.line} />
      </p>
    )
  );
};

/** The same in two or three words, for the line under the header. */
export const ImageSearchMark = ({ cardId }: { readonly cardId: string }) => {
  const look = useSearchLook(cardId);
  return look && <SearchState tone={look.tone} text={look.mark} />;
};

const useSearchLook = (cardId: string): SearchLook | undefined => {
  const search = useAppStore(({ mediaSearchStatusByNodeId }) => mediaSearchStatusByNodeId.get(cardId));
  const look = search && looks[search.status];
  const failureLine = search?.status === "failed" && search.reason && failureLines[search.reason];
  return look && failureLine ? { ...look, line: failureLine } : look;
};

const SearchState = ({ tone, text }: { readonly tone: SearchLook["tone"]; readonly text: Text }) => {
  const { t } = useLanguage();
  return (
    <span className="detail-state" data-tone={tone}>
      {tone === "sky" && <i className="pulse" />}
      {t(...text)}
    </span>
  );
};
