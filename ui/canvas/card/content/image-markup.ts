/** Whether a text shows a picture or links to one. It is asked at every piece of a growing answer, and stays linear. */
export const hasImageMarkup = (text: string): boolean => {
  if (text.includes("![")) return true;
  for (const [, target = ""] of text.matchAll(linkTarget)) {
    if (imageName.test(target)) return true;
  }
  return false;
};

const linkTarget = /\[[^[\]]*\]\(([^)\n]*)/g;
const imageName = /\.(?:png|jpe?g|gif|webp|svg)(?:[?#>\s]|$)/i;
