import { Children, Fragment, isValidElement, type ReactNode } from "react";

export interface SelectOption {
  readonly value: string;
  /** The option's children as they were given. */
  readonly label: ReactNode;
  readonly text: string;
  readonly disabled: boolean;
  readonly group: string | undefined;
}

/** What is read of an `option`, an `optgroup` or a fragment. */
interface ChildProps {
  readonly value?: string | number;
  readonly label?: string;
  readonly disabled?: boolean;
  readonly children?: ReactNode;
}

/** Reads the children of a select as a native one would. */
export const selectOptionsFromChildren = (children: ReactNode, group: ChildProps = {}): readonly SelectOption[] =>
  Children.toArray(children).flatMap((child) => {
    if (!isValidElement<ChildProps>(child)) return [];
    const { type, props } = child;
    const disabled = Boolean(group.disabled || props.disabled);
    if (type === Fragment) return selectOptionsFromChildren(props.children, group);
    if (type === "optgroup") return selectOptionsFromChildren(props.children, { ...props, disabled });
    if (type !== "option") return [];
    const text = textOfChildren(props.children);
    return { value: String(props.value ?? text), label: props.children, text, disabled, group: group.label };
  });

const textOfChildren = (children: ReactNode): string =>
  Children.toArray(children)
    .map((child) => (isValidElement<ChildProps>(child) ? textOfChildren(child.props.children) : String(child)))
    .join("");
