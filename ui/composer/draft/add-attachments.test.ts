// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { importArxivAttachment } from "#engine/context/attachments/arxiv-import.ts";
import { collectPickedFiles, prepareClipboardImages } from "#engine/context/attachments/attachment-intake.ts";
import { pdfFile, pngFile } from "#engine/context/attachments/testing/sample-files.ts";
import { setLanguage } from "#engine/language/language-store.ts";
import { draftKey, getPendingAttachments } from "#ui/store/account/attachment-drafts.ts";
import { appStore, closeDialog } from "#ui/store/app-store.ts";
import { resetAppStore } from "#ui/store/reset-app-store.ts";
import { addPastedImages, importArxivPaper, pickAttachments } from "./add-attachments.ts";
import { type AttachmentRules, filterByLimits } from "./attachment-rules.ts";
import { draftStore } from "./draft-store.ts";

// This page shows no images.
vi.mock(import("./broken-image.ts"), () => ({ isBrokenImage: async () => false }));

const mebibyte = 1_048_576;
const rules: AttachmentRules = {
  forAgent: false,
  filter: (waiting, offered) => filterByLimits(waiting, offered, 16 * mebibyte),
};
/**
 * The bytes are a PNG's whatever `type` says, so a file can claim a type that it does not have.
 */
const png = (name: string, megabytes = 0, type = "image/png") =>
  new File([pngFile(2, 2, megabytes * mebibyte)], name, { type });
const pdf = (name: string, megabytes = 0) => new File([pdfFile(megabytes * mebibyte)], name);
const pngs = (count: number) => Array.from({ length: count }, (_, index) => png(`${index}.png`));

/**
 * Read by the `pick` of the stubbed api. `pickAttachments` calls that before its first await, so a
 * later pick cannot change the files of an earlier one.
 */
let chosen: readonly File[] = [];
const pick = (...files: readonly File[]): Promise<void> => {
  chosen = files;
  return pickAttachments(rules, "file");
};
const waiting = (key?: string) => getPendingAttachments(key).map(({ name }) => name);
const banner = () => appStore.getState().banner;

beforeEach(() => {
  setLanguage("en");
  resetAppStore();
  // Only the bridge is replaced: behind it runs the engine's own intake, so its limits and
  // sentences are tested along with the composer's.
  vi.stubGlobal("api", {
    attachment: {
      pick: () => collectPickedFiles(chosen, null),
      prepareClipboard: prepareClipboardImages,
      importArxiv: (paper: string, forAgent: boolean) =>
        importArxivAttachment({ interceptedTarget: () => null }, paper, forAgent),
    },
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  // `addToDraft` counts up before it collects and down in its `finally`, so the count must be back
  // at zero however a test went: files added, dropped, refused or failed.
  expect(draftStore.getState().preparing).toBe(0);
});

// The intake itself refuses these, and its sentences begin with the file's name, unlike those of
// `filterByLimits`. The words in "a.pdf" show that the content decides and not the name. The image
// of 5,000 by 4,000 has 20 million pixels, over the 16 allowed.
test.each([
  [new File([], "a.png"), "a.png: the file is empty"],
  [new File(["words"], "a.pdf"), "a.pdf: only PNG, JPEG, WebP and GIF images and PDFs are supported"],
  [new File([pngFile().slice(0, 12)], "a.png"), "a.png: the image is damaged or its size cannot be read"],
  [new File([pngFile(5_000, 4_000)], "a.png"), "a.png: image exceeds 16 megapixels"],
  [png("a.png", 9), "a.png: image exceeds 8 MB"],
  [pdf("a.pdf", 17), "a.pdf: attachments exceed 16 MB in total"],
])("a bad file is named with its fault, and the good one beside it is taken: %#", async (file, sentence) => {
  await pick(file, png("good.png"));
  expect([banner(), waiting()]).toEqual([sentence, ["good.png"]]);
});

test("the limits count what waits already, are said once, and let a small file pass after a large one", async () => {
  await pick(pdf("first.pdf", 10));
  // 10 and 10 MB would make 20, over the 16 allowed, so the second PDF is refused; 10 and 2 make
  // 12, so the small image still fits.
  await pick(pdf("second.pdf", 10), png("small.png", 2));
  expect([banner(), waiting()]).toEqual(["Attachments cannot exceed 16 MB in total", ["first.pdf", "small.png"]]);
  await pick(...pngs(11));
  // The first sentence is the intake's, for eleven files at once. The second comes from
  // `filterByLimits`: two files wait already, so eight more fit, and the set of refusals keeps the
  // repeated sentence once.
  expect(banner()).toBe("You can add up to 10 files at a time; You can attach up to 10 files");
  expect(waiting()).toHaveLength(10);
});

test("pastes wait for each other, so that together they keep the limits", async () => {
  // Without the queue both pastes would count against an empty draft. In turn, the second finds
  // six images waiting and has room for four.
  await Promise.all([addPastedImages(rules, pngs(6)), addPastedImages(rules, pngs(6))]);
  expect([banner(), waiting().length]).toEqual(["You can paste up to 10 images", 10]);
});

test("one banner tells of all the images of a paste that were refused", async () => {
  const wrongType = png("e.gif", 0, "image/gif");
  await addPastedImages(rules, [
    png("", 0, "image/bmp"),
    png("a", 9),
    png("b", 7),
    png("c", 7),
    png("d", 7),
    wrongType,
  ]);
  // 7 and 7 MB make 14; "d" would bring it to 21, over 16. "a" is too large by itself and takes no
  // room from the others.
  expect(waiting()).toEqual(["b.png", "c.png"]);
  // The refusals of `readPastedImages` stand before the errors of `prepareClipboard`. An image
  // without a name is told by its place in the paste.
  expect(banner()?.split("; ")).toEqual([
    "Image 1: unsupported image format (PNG/JPEG/WebP/GIF only)",
    "a: image exceeds 8 MB",
    "d: pasted images exceed 16 MB on mobile",
    "e.gif: the image is not of the type it claims to be",
  ]);
});

test("when the user turns to another card, a paste stays with its own and a pick is dropped", async () => {
  appStore.setState({ currentCanvasId: "sea", selectedNodeId: "tides" });
  const both = Promise.all([pick(png("picked.png")), addPastedImages(rules, [png("pasted.png")])]);
  // Both calls have noted the shown card by now, before their first await. The paste adds under
  // that noted key, while the pick compares it with the card shown when the files arrive, and
  // gives null.
  appStore.setState({ selectedNodeId: "moon" });
  await both;
  expect([waiting(draftKey("sea", "tides")), waiting()]).toEqual([["pasted.png"], []]);
});

test("nothing of a paste reaches the next account", async () => {
  const pasting = addPastedImages(rules, [png("a.png"), png("b.bmp", 0, "image/bmp")]);
  // `addPastedImages` notes its session at the call and not when its turn in the queue comes, so
  // the reset ends it. The refusal of "b.bmp" is dropped with the good image.
  resetAppStore();
  await pasting;
  expect([banner(), waiting()]).toEqual([null, []]);
});

// Null is a prompt that was dismissed, which needs no banner. Blanks are an answer, so
// `askForPaper` complains, and trimmed to nothing they start no import.
test.each([
  [null, null, []],
  ["  ", "Enter an arXiv ID or URL", []],
  ["the one about tides", "This is not a valid arXiv ID", []],
  ["2401.00404", "The arXiv paper could not be downloaded (HTTP 404)", []],
  [" 2401.00001 ", null, ["arxiv-2401.00001.pdf"]],
])("the paper %j", async (answer, sentence, names) => {
  vi.stubGlobal("fetch", async (url: string) => new Response(pdfFile(), { status: url.endsWith("404") ? 404 : 200 }));
  const importing = importArxivPaper(rules);
  // This works only because `importArxivPaper` opens its prompt before it awaits anything;
  // otherwise there would be no dialog yet to answer.
  closeDialog(answer);
  await importing;
  expect([banner(), waiting()]).toEqual([sentence, names]);
});

test("an agent gets a paper as a file like any other", async () => {
  vi.stubGlobal("fetch", async () => new Response(pdfFile()));
  // The mode's own `askForPaper` takes the place of the prompt, so there is no dialog to close.
  await importArxivPaper({ ...rules, forAgent: true, askForPaper: async () => "2401.00001" });
  expect(getPendingAttachments()).toMatchObject([{ kind: "file", mediaType: "application/octet-stream" }]);
});
