import type { MediaSearchStatus } from "#ui/store/app-state.ts";

type Text = readonly [chinese: string, english: string];

export interface SearchLook {
  readonly tone: "sky" | "amber" | "red";
  /** On the card. */
  readonly badge: Text;
  /** Under the header of the card's details. */
  readonly mark: Text;
  /** Under the answer. */
  readonly line: Text;
}

/** The search for an answer's pictures. One that has not begun, or whose pictures are in place, has nothing to say. */
export const searchLooks: Partial<Record<MediaSearchStatus["status"], SearchLook>> = {
  searching: {
    tone: "sky",
    badge: ["找图中", "Finding images"],
    mark: ["正在找图", "Finding images"],
    line: ["正在查找相关图片…", "Finding relevant images…"],
  },
  ready: {
    tone: "sky",
    badge: ["图片就绪", "Image ready"],
    mark: ["图片已就绪", "Image ready"],
    line: ["图片已找到，正在放到相关段落…", "Image found; placing it near the relevant paragraph…"],
  },
  empty: {
    tone: "amber",
    badge: ["无合适图片", "No suitable image"],
    mark: ["未找到合适图片", "No suitable image found"],
    line: ["没有找到足够相关的图片", "No sufficiently relevant image was found"],
  },
  failed: {
    tone: "red",
    badge: ["找图失败", "Image search failed"],
    mark: ["图片查找失败", "Image search failed"],
    line: ["图片查找失败，请稍后重试", "Image search failed; try again later"],
  },
};
