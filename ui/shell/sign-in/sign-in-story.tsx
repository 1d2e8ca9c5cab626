/*
 * Shows a fixed, bilingual illustration beside no logic of its own: an eyebrow, a headline, a
 * short text, and a question card followed by two cards that branch from it. The texts come from
 * `t`, so they follow the chosen language. The whole section is hidden from assistive technology,
 * so nothing a user needs to know may stand here alone. `StoryCard` draws the three cards alike
 * and passes `place` on as the `data-place` attribute, where styles can tell them apart.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import "./sign-in-story.css";

/** What the app is for, told by the logo's fork with a card at each of its ends. */
export const SignInStory = () => {
  const { t } = useLanguage();
  return (
    <section className="story" aria-hidden="true">
      <p className="story-eyebrow">{t("提问 分支 发现", "Ask Branch Discover")}</p>
      <p className="story-headline">{t("一个问题，\n不止一条路。", "One question.\nMore than one way on.")}</p>
      <p className="story-text">
        {t(
          "每个回答都能再分出新的方向。它们留在同一张画布上，随时可以回到岔路口，换一条再走。",
          "Every answer can branch again. All directions stay on one canvas, so you can go back to any fork and take the other way.",
        )}
      </p>
      <div className="story-fork">
        <StoryCard place="start" number="01" label={t("起点", "START")}>
          {t("海水为什么一天涨两次？", "Why does the sea rise twice a day?")}
        </StoryCard>
        <div className="story-ends">
          <StoryCard place="taken" number="02" label={t("探索", "EXPLORE")}>
            {t("如果月亮再远一点呢？", "And if the moon were farther?")}
          </StoryCard>
          <StoryCard place="other" number="03" label={t("发现", "DISCOVER")}>
            {t("背着月亮的那面也在涨", "It rises on the far side too")}
          </StoryCard>
        </div>
      </div>
    </section>
  );
};

interface StoryCardProps {
  readonly place: "start" | "taken" | "other";
  /**
   * Text rather than a numeric value, so that the leading zero of "01" is kept.
   */
  readonly number: string;
  readonly label: string;
  readonly children: string;
}

const StoryCard = ({ place, number, label, children }: StoryCardProps) => (
  <div className="story-card" data-place={place}>
    <b>
      <span>{number}</span>
      <span>{label}</span>
    </b>
    <p>{children}</p>
    <i className="story-dot" />
  </div>
);
