/** Where a picture belongs in an answer, the model writes this. No reader ever sees it. */
export const responseMediaCue = "<!--mos-media:m1-->";
