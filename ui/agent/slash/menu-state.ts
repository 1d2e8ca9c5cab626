import { typedWord } from "./slash-parse.ts";

/** What the menu remembers between two keys. */
export interface MenuState {
  /** The draft for which all this holds. */
  readonly text: string;
  /** Closed by hand. It opens again as soon as the draft changes. */
  readonly dismissed: boolean;
  /** Which of the entries is chosen by the arrow keys. */
  readonly highlight: number;
  /** The command of which all is shown. */
  readonly unfolded: string | null;
  /** The command that was picked, in lower case. While it stands in the draft there is nothing more to offer. */
  readonly picked: string | null;
  /** What was written before the "/" button made room for a command. */
  readonly saved: string | null;
}

export const closedMenu: MenuState = {
  text: "",
  dismissed: false,
  highlight: 0,
  unfolded: null,
  picked: null,
  saved: null,
};

/** The state after the draft has changed, by whatever hand. */
export const menuStateFor = (text: string, state: MenuState): MenuState =>
  text === state.text
    ? state
    : {
        ...closedMenu,
        text,
        picked: typedWord(text) === state.picked ? state.picked : null,
        saved: text.startsWith("/") ? state.saved : null,
      };

/** A press of the "/" button begins a command; the next one ends it, and keeps what was written behind its name. */
export const toggleCommand = (text: string, { saved }: MenuState): MenuState => {
  const written = text.trimStart();
  if (!written.startsWith("/")) return { ...closedMenu, text: "/", saved: text };
  const isUntouched = written.trim() === "/";
  return { ...closedMenu, text: isUntouched ? (saved ?? "") : written.replace(/^\/(?:[a-z][\w:-]*)?\s*/i, "") };
};

/** These take what was written before as their arguments, as do all that the agent understands by itself. */
const takesDraft: readonly string[] = ["plan", "goal", "rename"];

export const pickCommand = (
  { name, isMessage }: { readonly name: string; readonly isMessage?: true | undefined },
  { saved }: MenuState,
): MenuState => {
  const draft = saved?.trimStart().startsWith("/") ? null : saved;
  const joinsDraft = draft !== null && (isMessage === true || takesDraft.includes(name));
  return {
    ...closedMenu,
    text: joinsDraft ? `/${name} ${draft}` : `/${name} `,
    picked: name.toLowerCase(),
    saved: joinsDraft ? null : draft,
  };
};

/** Escape gives back what the "/" button has put aside, as long as nothing came in its place. */
export const dismissMenu = (state: MenuState): MenuState =>
  state.text === "/" && state.saved !== null ? { ...closedMenu, text: state.saved } : { ...state, dismissed: true };
