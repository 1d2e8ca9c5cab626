/*
 * Stands in for a picture that has not loaded, with a name, a reason and a button to retry. It
 * keeps no state: everything comes from the GeneratedImageState passed in.
 */
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { GeneratedImageState } from "./use-generated-image.ts";
import "./generated-image.css";

interface PictureStateProps {
  readonly picture: GeneratedImageState;
  readonly name: string;
}

/** In the place of a picture that is on its way, or does not come. */
export const MissingPicture = ({ cardPreview, ...state }: PictureStateProps & { readonly cardPreview: boolean }) => {
  const { t } = useLanguage();
  // A card preview shows an unlabelled box while loading, named only for screen readers, and
  // afterwards just the picture's name, with no reason or button.
  if (cardPreview && state.picture.isLoading) {
    return (
      <span
        className="generated-image is-missing is-loading"
        role="img"
        aria-label={t("正在加载图片", "Loading image")}
      />
    );
  }
  return <span className="generated-image is-missing">{cardPreview ? state.name : <PictureState {...state} />}</span>;
};

/**
 * A load can end without image or error; then no reason is shown, only the button. Pressing it
 * during a pause also cancels the waiting automatic retry.
 */
export const PictureState = ({ picture, name }: PictureStateProps) => {
  const { t } = useLanguage();
  return (
    <span className="picture-state">
      {name} ·{" "}
      {picture.isLoading ? (
        t("正在加载图片…", "Loading image…")
      ) : (
        <>
          {picture.failure !== null && `${translateError(picture.failure)} · `}
          <button type="button" onClick={picture.retry}>
            {t("图片暂未加载，点击重试", "Image unavailable · Retry")}
          </button>
        </>
      )}
    </span>
  );
};
