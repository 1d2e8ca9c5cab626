import { pickLanguage } from "#engine/language/language-store.ts";
import { chooseLanguage, languageKey } from "#engine/shared/language-choice.ts";

/** What the phone itself draws over the app: few, quiet things, out of reach of the page's styles. */
export interface Overlays {
  /** Covers the app, until pressed where there is something to press. Returns a function that uncovers it. */
  cover(notice: Notice): () => void;
  /** A question at the bottom. */
  ask(question: Question): void;
  /** A notification at the top. It leaves by itself, or by the returned function. */
  banner(notice: Notice): () => void;
}

interface Notice {
  readonly title: string;
  readonly text?: string;
  readonly action?: string;
  readonly onPress?: () => void;
}

interface Question {
  readonly title: string;
  readonly answer: string;
  readonly onAnswer: () => void;
  readonly onCancel: () => void;
}

/** The phone speaks the app's language. */
export const phoneText = (chinese: string, english: string): string =>
  pickLanguage(chooseLanguage(localStorage.getItem(languageKey)), chinese, english);

const bannerMs = 6_000;

export const createOverlays = (): Overlays => {
  const host = document.createElement("emulated-phone");
  const root = host.attachShadow({ mode: "open" });
  const style = document.createElement("style");
  style.textContent = styles;
  root.append(style);

  const show = (element: HTMLElement): (() => void) => {
    root.append(element);
    // A page may replace everything below its root element.
    document.documentElement.append(host);
    return () => element.remove();
  };

  /** All of it can be pressed, whatever it shows as the action. */
  const showNotice = (className: string, { title, text = "", action = "", onPress }: Notice): (() => void) => {
    const element = part(onPress ? "button" : "div", className);
    element.append(part("strong", "", title), part("span", "", text), part("b", "", action));
    const hide = show(element);
    element.addEventListener("click", () => {
      if (!onPress) return;
      hide();
      onPress();
    });
    return hide;
  };

  return {
    cover: (notice) => showNotice("cover", notice),
    banner: (notice) => {
      const hide = showNotice("banner", notice);
      setTimeout(hide, bannerMs);
      return hide;
    },
    ask: ({ title, answer, onAnswer, onCancel }) => {
      const element = part("div", "question");
      const hide = show(element);
      const button = (text: string, onPress: () => void): HTMLElement => {
        const made = part("button", "", text);
        made.addEventListener("click", () => {
          hide();
          onPress();
        });
        return made;
      };
      element.append(
        part("strong", "", title),
        button(phoneText("取消", "Cancel"), onCancel),
        button(answer, onAnswer),
      );
    },
  };
};

const part = (name: string, className: string, text = ""): HTMLElement =>
  Object.assign(document.createElement(name), { className, textContent: text });

/** The greys of the app's own look, in whichever theme the page is. */
const styles = `
  :host {
    --ground: light-dark(#fafafa, #09090b); --over: light-dark(#fff, #202025); --edge: light-dark(#e4e4e8, #3a3a42);
    --strong: light-dark(#18181b, #f4f4f5); --muted: light-dark(#62626c, #9a9aa5);
    position: fixed; inset: 0; z-index: 2147483647; pointer-events: none;
    color: var(--muted); font: 14px/20px var(--font-text, system-ui, sans-serif);
  }
  :host > * { pointer-events: auto; }
  button { all: unset; box-sizing: border-box; cursor: pointer; }
  button:focus-visible { outline: 2px solid var(--strong); outline-offset: 2px; }
  strong { color: var(--strong); font-weight: 600; overflow-wrap: anywhere; }
  :empty { display: none; }
  b, .question button { min-height: 44px; padding: 12px 16px; border-radius: 9px; box-sizing: border-box; font-weight: 500; }
  b, .question button:last-child { background: var(--strong); color: var(--ground); }

  .cover {
    position: absolute; inset: 0; display: flex; flex-direction: column; align-items: center; justify-content: center;
    gap: 8px; padding: 24px; background: var(--ground); text-align: center; text-wrap: balance;
  }
  .cover strong { font-size: 17px; line-height: 24px; }
  .cover b { margin-top: 16px; }

  .question, .banner {
    position: absolute; inset-inline: 12px; max-width: 480px; margin-inline: auto; box-sizing: border-box;
    border-radius: 16px; background: var(--over); box-shadow: 0 0 0 1px var(--edge), 0 12px 32px rgb(0 0 0 / 0.25);
  }
  .question { bottom: 12px; display: flex; align-items: center; gap: 4px; padding: 8px 8px 8px 16px; }
  .question strong { flex: 1; }
  .banner { top: 12px; display: grid; padding: 12px 16px; color: var(--strong); }
`;
