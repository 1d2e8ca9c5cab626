// biome-ignore-all lint/suspicious/noArrayIndexKey: an answer grows at its end, so a block's place is its identity
// biome-ignore-all lint/a11y/noNoninteractiveTabindex: what scrolls inside itself must be reachable by keys
import type { List, ListItem, PhrasingContent, RootContent, Table, TableRow } from "mdast";
import { memo, type ReactElement, type ReactNode } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { inStretches } from "../long-text.tsx";
import { Formula } from "./formula.tsx";
import { lineWidth } from "./line-width.ts";
import { inlinesOf } from "./markdown-inlines.tsx";

export const blocksOf = (blocks: readonly RootContent[]): readonly ReactElement[] =>
  blocks.map((block, index) => <Block key={index} block={block} />);

/** Markup that a model writes is text like any other: no element of it ever reaches the page. */
const Block = memo(({ block }: { readonly block: RootContent }): ReactNode => {
  switch (block.type) {
    case "paragraph":
      return <p>{inlinesOf(block.children)}</p>;
    case "heading": {
      const Heading = `h${block.depth}` as const;
      return <Heading>{inlinesOf(block.children)}</Heading>;
    }
    case "blockquote":
      return <blockquote>{blocksOf(block.children)}</blockquote>;
    case "list":
      return <ListBlock list={block} />;
    case "table":
      return <TableBlock table={block} />;
    case "thematicBreak":
      return <hr />;
    case "math":
      return <Formula tex={block.value} display />;
    case "code":
      if (block.lang === "math") return <Formula tex={block.value} display />;
      return (
        <pre tabIndex={0}>
          <code>{inStretches(block.value)}</code>
        </pre>
      );
    case "html":
      return <p className="markdown-source">{inStretches(block.value)}</p>;
    default:
      return null;
  }
});

const ListBlock = ({ list }: { readonly list: List }) => {
  const items = list.children.map((item, index) => <Item key={index} item={item} />);
  const className = list.spread || list.children.some(({ spread }) => spread) ? "is-loose" : undefined;
  if (!list.ordered) return <ul className={className}>{items}</ul>;
  const start = list.start ?? 1;
  const digits = String(start + items.length - 1).length;
  return (
    <ol
      className={className}
      start={start}
      style={digits > 1 ? { paddingLeft: `calc(${digits}ch + 0.95em)` } : undefined}
    >
      {items}
    </ol>
  );
};

const Item = memo(({ item }: { readonly item: ListItem }) =>
  typeof item.checked === "boolean" ? (
    <li className="markdown-task">
      <TaskMark done={item.checked} />
      {blocksOf(item.children)}
    </li>
  ) : (
    <li>{blocksOf(item.children)}</li>
  ),
);

const TaskMark = ({ done }: { readonly done: boolean }) => {
  const { t } = useLanguage();
  return (
    <span className="markdown-task-mark" role="img" aria-label={done ? t("已完成", "Done") : t("未完成", "Not done")}>
      {done && <ActionIcon kind="check" />}
    </span>
  );
};

const TableBlock = ({ table }: { readonly table: Table }) => {
  const [head, ...rows] = table.children;
  const align = table.align ?? [];
  return (
    <div className="markdown-table" tabIndex={0}>
      <table>
        <thead>{head && <Row row={head} align={align} cell="th" />}</thead>
        <tbody>
          {rows.map((row, index) => (
            <Row key={index} row={row} align={align} cell="td" />
          ))}
        </tbody>
      </table>
    </div>
  );
};

interface RowProps {
  readonly row: TableRow;
  /** One entry for each column. */
  readonly align: NonNullable<Table["align"]>;
  readonly cell: "th" | "td";
}

/** Short rows are not filled up: a wide head over many of them would make millions of cells. */
const Row = memo(({ row, align, cell: Cell }: RowProps) => (
  <tr>
    {row.children.slice(0, align.length).map(({ children }, column) => (
      <Cell key={column} data-align={align[column] ?? undefined} className={cellClass(textWidth(children))}>
        {inlinesOf(children)}
      </Cell>
    ))}
  </tr>
));

/** A word or two stay on one line. Anything longer may wrap, so that a table scrolls only when it must. */
const cellClass = (width: number): string | undefined => (width > 16 ? "is-long" : width > 8 ? "is-medium" : undefined);

const textWidth = (nodes: readonly PhrasingContent[]): number =>
  nodes.reduce((width, node) => {
    if ("children" in node) return width + textWidth(node.children);
    return "value" in node ? width + lineWidth(node.value) : width;
  }, 0);
