const letter = String.raw`[\u4e00-\u9fff]`;
const marks = "，。、：；！？（）【】《》「」『』“”‘’…—";
const host = String.raw`(?<![\w./@-])(?:https?://|www\.)[\w.:-]{1,253}`;
/** It may hold Chinese letters, and round brackets in pairs. */
const path = String.raw`[/?#](?:[^\s<|*()${marks}]|\([^\s<|()]{0,200}\)){0,2000}`;
const beforeChinese = new RegExp(`${host}(?:(?=${letter})|(?:${path})?(?=[*)]*[${marks}]|[*)]+${letter}))`, "y");

/**
 * The web address that stands at this place with Chinese behind it. The parser ends an address at a blank, and Chinese has
 * none: left alone, it would take in the rest of the paragraph.
 */
export const bareAddressAt = (source: string, offset: number): string | undefined => {
  beforeChinese.lastIndex = offset;
  return beforeChinese.exec(source)?.[0];
};
