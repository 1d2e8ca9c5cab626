/*
 * Turns the inline nodes of a parsed answer into React nodes, calling itself for whatever nests.
 * Each node is first compared with the sibling before it, which may cost it a leading newline, and
 * is then rendered by its type under its index as key. The link flag travels down unchanged
 * through emphasis and the like, until a picture reads it.
 */
import type { PhrasingContent } from "mdast";
import type { ReactNode } from "react";
import { CompactionNoticeText } from "../compaction-notice-text.tsx";
import { inStretches, isSlowToLayOut } from "../long-text.tsx";
import { Formula } from "./formula.tsx";
import { FootnoteCall, MarkdownImage, MarkdownLink } from "./markdown-links.tsx";

/** `inLink` is set for the text of a link, which cannot hold another one. */
export const inlinesOf = (nodes: readonly PhrasingContent[], inLink = false): ReactNode =>
  nodes.map((node, index) => inline(withoutSecondLineEnd(node, nodes[index - 1]), index, inLink));

/** The ends of lines are shown as written. One behind what has ended the line already would leave an empty one. */
const withoutSecondLineEnd = (node: PhrasingContent, previous: PhrasingContent | undefined): PhrasingContent =>
  node.type === "text" && previous && endsLine(previous) ? { ...node, value: node.value.replace(/^\n/, "") } : node;

/**
 * Only the sibling itself counts, not what is nested at its end. After a br tag, the text "\nb"
 * becomes "b"; "\n\nb" keeps one newline.
 */
const endsLine = (node: PhrasingContent): boolean =>
  (node.type === "inlineMath" && node.data?.standsAlone === true) ||
  (node.type === "html" && breakTag.test(node.value));

/**
 * Must match the whole node, in either case: a br with attributes is no break and is shown as
 * written.
 */
const breakTag = /^<br\s*\/?>$/i;

const inline = (node: PhrasingContent, key: number, inLink: boolean): ReactNode => {
  switch (node.type) {
    case "text":
      return isSlowToLayOut(node.value) ? (
        inStretches(node.value)
      ) : (
        <CompactionNoticeText key={key} text={node.value} />
      );
    case "emphasis":
      return <em key={key}>{inlinesOf(node.children, inLink)}</em>;
    case "strong":
      return <strong key={key}>{inlinesOf(node.children, inLink)}</strong>;
    case "delete":
      return <del key={key}>{inlinesOf(node.children, inLink)}</del>;
    case "inlineCode":
      return <code key={key}>{inStretches(node.value)}</code>;
    case "inlineMath":
      return <Formula key={key} tex={node.value} display={node.data?.standsAlone === true} />;
    case "break":
      return <br key={key} />;
    // React escapes a returned string, so other tags appear as text.
    case "html":
      // A table's cell has no other way to a second line.
      return breakTag.test(node.value) ? <br key={key} /> : node.value;
    case "link":
    case "linkReference":
      // Set here, the flag holds at any depth below, so a web picture in a link gives its label,
      // not an anchor within an anchor.
      return (
        <MarkdownLink key={key} link={node}>
          {inlinesOf(node.children, true)}
        </MarkdownLink>
      );
    case "image":
    case "imageReference":
      return <MarkdownImage key={key} image={node} inLink={inLink} />;
    case "footnoteReference":
      return <FootnoteCall key={key} identifier={node.identifier} />;
    default:
      return null;
  }
};
