import { type CSSProperties, type ReactNode, type TouchEvent, useRef, useState } from "react";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import "./notices.css";

interface NoticeToastProps {
  /** The colour of the account that it belongs to. */
  readonly color: string | null;
  readonly children: ReactNode;
  readonly disabled?: boolean;
  readonly onOpen: () => void;
  readonly onClose: () => void;
  /** Without it there is no close button, and the toast is swiped away to the right. */
  readonly closeLabel?: string;
  readonly closeTitle?: string;
}

/** One thing that has happened, as a press that leads to it. */
export const NoticeToast = (props: NoticeToastProps) => {
  const { color, children, disabled = false, onOpen, onClose, closeLabel, closeTitle = closeLabel } = props;
  const [offset, swipe] = useSwipeAway(onClose);
  const style = { "--account": color ?? undefined, translate: offset ? `${offset}px` : undefined } as CSSProperties;
  return (
    <div className="notice" style={style} {...(closeLabel ? {} : swipe)}>
      <button type="button" disabled={disabled} onClick={onOpen}>
        {children}
      </button>
      {closeLabel && (
        <button
          type="button"
          className="icon-button"
          aria-label={closeLabel}
          title={closeTitle}
          disabled={disabled}
          onClick={onClose}
        >
          <ActionIcon kind="close" />
        </button>
      )}
    </div>
  );
};

const closeDistance = 64;

/** It follows the finger to the right, and comes back when the finger has not gone far enough. */
const useSwipeAway = (onSwiped: () => void) => {
  const start = useRef<Pick<Touch, "clientX" | "clientY"> | null>(null);
  const [offset, setOffset] = useState(0);

  const distance = ({ changedTouches }: TouchEvent): number => {
    const touch = changedTouches[0];
    if (!start.current || !touch) return 0;
    const dx = touch.clientX - start.current.clientX;
    return dx > 1.5 * Math.abs(touch.clientY - start.current.clientY) ? dx : 0;
  };
  const end = (): void => {
    start.current = null;
    setOffset(0);
  };
  const handlers = {
    onTouchStart: ({ touches }: TouchEvent): void => {
      const touch = touches[0];
      end();
      if (touch && touches.length === 1) start.current = { clientX: touch.clientX, clientY: touch.clientY };
    },
    onTouchMove: (event: TouchEvent): void => setOffset(distance(event)),
    onTouchEnd: (event: TouchEvent): void => {
      if (distance(event) >= closeDistance) {
        event.preventDefault();
        onSwiped();
      }
      end();
    },
    onTouchCancel: end,
  };
  return [offset, handlers] as const;
};
