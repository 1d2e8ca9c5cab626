import { type MouseEvent, type PointerEvent, type ReactNode, type RefCallback, useRef, useState } from "react";
import { useLongPress } from "#ui/shared/gestures/use-long-press.ts";
import { keptFromCanvas } from "../../canvas-events.ts";
import { FileMenu, type MenuPlace } from "./file-menu.tsx";
import { FileState } from "./file-state.tsx";
import { type GeneratedFileState, useGeneratedFile } from "./use-generated-file.ts";

/** A file of a card's computer. */
export interface ComputerFile {
  readonly nodeId: string;
  /** Its path, as the answer writes it. */
  readonly source: string;
}

/** The attributes of the element that has the file's menu behind a long press and the other mouse button. */
export interface FileMenuOpener {
  readonly ref: RefCallback<HTMLElement>;
  readonly onPointerDown: (event: PointerEvent) => void;
  readonly onContextMenu: (event: MouseEvent) => void;
  readonly "aria-haspopup": "menu";
  readonly "aria-expanded": boolean;
}

interface GeneratedFileProps extends ComputerFile {
  /** A picture is too large for a menu below it, which opens where the picture was pressed. */
  readonly opensAtPointer?: boolean;
  /** What stands for the file. */
  readonly children: (opener: FileMenuOpener, file: GeneratedFileState) => ReactNode;
}

/** What stands for a file, with its menu, and beside it how things go with it. */
export const GeneratedFile = ({ nodeId, source, opensAtPointer = false, children }: GeneratedFileProps) => {
  const file = useGeneratedFile(nodeId, source);
  const element = useRef<HTMLElement>(null);
  const [pressed, setPressed] = useState<MenuPlace | null>(null);
  const openMenu = ({ clientX, clientY }: Pick<MouseEvent, "clientX" | "clientY">): void => {
    if (!file.progress) setPressed({ left: clientX, bottom: clientY });
  };
  const startHold = useLongPress(openMenu);

  const opener: FileMenuOpener = {
    ref: (now) => {
      element.current = now;
    },
    onPointerDown: (event) => {
      if (event.button === 0 && event.isPrimary) startHold(event);
    },
    onContextMenu: (event) => {
      event.preventDefault();
      openMenu(event);
    },
    "aria-haspopup": "menu",
    "aria-expanded": pressed !== null,
  };
  return (
    <span className="generated-file nodrag" {...keptFromCanvas}>
      {children(opener, file)}
      <FileState file={file} />
      {pressed && (
        <FileMenu
          findPlace={() => (!opensAtPointer && element.current?.getBoundingClientRect()) || pressed}
          busy={file.progress !== null}
          onClose={() => setPressed(null)}
          onChoose={(action) => {
            setPressed(null);
            void file.runFileAction(action);
          }}
        />
      )}
    </span>
  );
};
