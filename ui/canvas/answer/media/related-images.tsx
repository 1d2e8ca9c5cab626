/*
 * Lays out the pictures of an answer in a strip that scrolls sideways, with step buttons and a
 * credit below. The measured position of the strip decides which buttons are there and whether the
 * strip can take the focus. Buttons and arrow keys both scroll the element through one function
 * and set no state themselves. The scrolling is then measured again, and that brings the buttons
 * up to date.
 */
import { type KeyboardEvent, type RefObject, useId, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { openverseSiteUrl } from "#engine/shared/build-settings.ts";
import type { ResponseMediaItem } from "#engine/store/records/response-media.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { prefersReducedMotion } from "#ui/shared/layout/layout-queries.ts";
import { useMediaPolicy } from "./media-policy.ts";
import { RelatedImage } from "./related-image.tsx";
import { useStripPosition } from "./strip-position.ts";
import "./related-images.css";

interface RelatedImagesProps {
  /** One to three. */
  readonly media: readonly ResponseMediaItem[];
}

/** The pictures that were found for an answer, in a strip to push sideways. */
export const RelatedImages = ({ media }: RelatedImagesProps) => {
  const { t } = useLanguage();
  // Read once here and handed to each picture, so all of them follow the same policy.
  const policy = useMediaPolicy();
  // Ties the step buttons to the strip through aria-controls, and stays unique when several
  // answers show pictures.
  const stripId = useId();
  const strip = useRef<HTMLDivElement>(null);
  const { overflows, hasMoreBefore, hasMoreBehind } = useStripPosition(strip);
  const onKeyDown = (event: KeyboardEvent): void => {
    // Only keys pressed on the strip itself count. When the focus is on a link or button within a
    // picture, the event bubbles up to here with another target and is left alone.
    const direction = event.target === event.currentTarget ? arrowDirections.get(event.key) : undefined;
    if (!direction) return;
    // Otherwise the browser would scroll by its own distance as well. Other keys have returned
    // before this and keep their usual effect.
    event.preventDefault();
    stepStrip(strip.current, direction);
  };
  // The button back is there only while something lies before. The one forward stays as long as
  // the strip overflows and is merely marked at the end. The strip is a tab stop only when there
  // is something to scroll.
  return (
    <section className="related-images" data-count={media.length} aria-label={t("相关图片", "Related images")}>
      <div className="related-strip">
        {/* biome-ignore lint/a11y/useSemanticElements: what would take its place is for fields */}
        <div
          ref={strip}
          id={stripId}
          className="related-viewport"
          role="group"
          aria-label={t("横向滚动查看相关图片", "Scroll horizontally through related images")}
          tabIndex={overflows ? 0 : undefined}
          onKeyDown={onKeyDown}
        >
          <div className="related-track">
            {media.map((item) => (
              <RelatedImage key={item.url} item={item} policy={policy} />
            ))}
          </div>
        </div>
        {hasMoreBefore && <StepButton strip={strip} stripId={stripId} direction={-1} />}
        {overflows && <StepButton strip={strip} stripId={stripId} direction={1} isAtEnd={!hasMoreBehind} />}
      </div>
      <p className="related-credit">
        {t("图片检索使用 ", "Made using ")}
        <a href={openverseSiteUrl} target="_blank" rel="noopener noreferrer">
          Openverse
        </a>
        {t(" · Mossferry 未经 Openverse 背书或认证", " · not endorsed or certified by Openverse")}
      </p>
    </section>
  );
};

interface StepButtonProps {
  readonly strip: RefObject<HTMLElement | null>;
  readonly stripId: string;
  readonly direction: Direction;
  /** It keeps its place all the same, or a quick press would land on the picture. */
  readonly isAtEnd?: boolean;
}

/**
 * At the end the button is marked with aria-disabled instead of being disabled, so it still takes
 * the press. It leaves the tab order, and the scrolling it asks for has nowhere to go.
 */
const StepButton = ({ strip, stripId, direction, isAtEnd = false }: StepButtonProps) => {
  const { t } = useLanguage();
  const isBack = direction < 0;
  return (
    <button
      type="button"
      className={isBack ? "related-step is-back" : "related-step"}
      aria-label={isBack ? t("查看上一张图片", "Show previous image") : t("查看下一张图片", "Show next image")}
      aria-controls={stripId}
      aria-disabled={isAtEnd}
      tabIndex={isAtEnd ? -1 : undefined}
      onClick={() => stepStrip(strip.current, direction)}
    >
      <ActionIcon kind="chevron-right" />
    </button>
  );
};

type Direction = 1 | -1;

/**
 * Keys that are missing here give undefined, by which the key handler knows to do nothing.
 */
const arrowDirections: ReadonlyMap<string, Direction> = new Map([
  ["ArrowLeft", -1],
  ["ArrowRight", 1],
]);

/** By one picture. At its ends the strip stays where it is. */
const stepStrip = (strip: HTMLElement | null, direction: Direction): void => {
  // The distance between the left edges of the first two figures is one picture and the gap behind
  // it: with edges at 0 and 212 px a step is 212 px. With a single picture, or before the strip is
  // mounted, the step is 0.
  const [first, second] = strip?.querySelectorAll("figure") ?? [];
  const step = first && second ? second.offsetLeft - first.offsetLeft : 0;
  strip?.scrollBy({ left: direction * step, behavior: prefersReducedMotion() ? "instant" : "smooth" });
};
