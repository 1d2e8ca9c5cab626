import { wait } from "#engine/shared/async.ts";
import { formulaMarkup } from "./formula-markup.ts";

const formulaFaces = ["1em KaTeX_Main", "italic 1em KaTeX_Math", "1em KaTeX_Size1", "1em KaTeX_Size2"];

/** Each brings little that is new, so that none takes long. */
const formulaSamples = ["1", "x_i", String.raw`\sum_{i=1}^n`, String.raw`\frac{\sqrt{2\pi}}{\cos(\omega - \varphi)}`];
const textSamples = ["<h2>a</h2><p><strong>b</strong></p>", "<p>汉字，。</p>", "<pre><code>c</code></pre>"];

const pauseMs = 50;

/**
 * Sets a few samples where nobody sees them. For its first formula, its first Chinese and its first code the page finds
 * and opens faces, which takes many times as long as the setting, and should not fall into the middle of an answer.
 */
export const warmUpTypesetting = async (): Promise<void> => {
  await Promise.allSettled(formulaFaces.map((face) => document.fonts?.load(face)));
  for (const display of [true, false]) {
    for (const tex of formulaSamples) await layOutUnseen(formulaMarkup(tex, display) ?? "");
  }
  for (const markup of textSamples) await layOutUnseen(markup);
};

const layOutUnseen = async (markup: string): Promise<void> => {
  await wait(pauseMs);
  const stage = document.createElement("div");
  stage.className = "markdown-body";
  Object.assign(stage.style, { position: "fixed", visibility: "hidden" });
  stage.innerHTML = markup;
  document.body.append(stage);
  stage.getBoundingClientRect();
  stage.remove();
};
