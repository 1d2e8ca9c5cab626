import { IconSelect, type SelectProps } from "#ui/shared/controls/icon-select.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { ActionIconKind } from "#ui/shared/icons/action-icon-paths.ts";

/** What an agent may do without asking. The colour warns of the modes that may do much. */
export const PermissionModeSelect = ({ className = "", ...props }: SelectProps) => {
  const asksNothing = permissionModeIcons.get(props.value) === "warning";
  return (
    <IconSelect
      {...props}
      className={asksNothing ? `${className} is-warning` : className}
      renderIcon={(mode) => {
        const icon = permissionModeIcons.get(mode);
        return (
          icon && (
            <span className="icon-select-icon" data-tone={props.disabled ? "neutral" : (tones[icon] ?? "blue")}>
              <ActionIcon kind={icon} />
            </span>
          )
        );
      }}
    />
  );
};

const permissionModeIcons: ReadonlyMap<string, ActionIconKind> = new Map([
  ["workspace-write", "shield"],
  ["workspace-write-no-approval", "bolt"],
  ["read-only", "eye"],
  ["danger-full-access", "warning"],
  ["default", "shield"],
  ["manual", "shield"],
  ["acceptEdits", "edit"],
  ["auto", "bolt"],
  ["plan", "plan"],
  ["dontAsk", "bell-off"],
  ["bypassPermissions", "warning"],
]);

const tones: Partial<Record<ActionIconKind, string>> = {
  warning: "red",
  bolt: "amber",
  edit: "amber",
  eye: "green",
  plan: "green",
};
