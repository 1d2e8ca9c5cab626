/*
 * Catches what the children throw while rendering and draws a failure notice in their place. The
 * `failure` state alone decides which of the two is shown: a caught error sets it, and a retry or
 * a move to another canvas clears it, after which the children are mounted anew. Closing is left
 * to the owner through `onClose`.
 */
import { Component, type ErrorInfo, type ReactNode } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { messageOf } from "#engine/shared/errors.ts";
import "./detail-error-boundary.css";

interface BoundaryProps {
  readonly canvasId: string | null;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

interface BoundaryState {
  readonly failure: string | null;
}

/** A conversation that cannot be drawn takes only the panel with it, never the canvas. */
export class CardDetailErrorBoundary extends Component<BoundaryProps, BoundaryState> {
  override state: BoundaryState = { failure: null };

  /**
   * React calls this during rendering, so it only derives state; the logging waits for
   * `componentDidCatch`.
   */
  static getDerivedStateFromError(error: unknown): BoundaryState {
    return { failure: messageOf(error) };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error("Conversation detail rendering failed", error, componentStack);
  }

  override componentDidUpdate(before: BoundaryProps): void {
    // Without the comparison a failure would be cleared on the very update that shows it. A
    // failure on one canvas says nothing about the next.
    if (before.canvasId !== this.props.canvasId && this.state.failure !== null) this.#retry();
  }

  /**
   * An arrow field, so that `this` stays bound when a button calls it. Children that throw again
   * bring the notice back.
   */
  readonly #retry = (): void => this.setState({ failure: null });

  override render(): ReactNode {
    const { failure } = this.state;
    if (failure === null) return this.props.children;
    return <DetailFailure message={failure} onRetry={this.#retry} onClose={this.props.onClose} />;
  }
}

interface DetailFailureProps {
  readonly message: string;
  readonly onRetry: () => void;
  readonly onClose: () => void;
}

const DetailFailure = ({ message, onRetry, onClose }: DetailFailureProps) => {
  const { t } = useLanguage();
  return (
    <div className="detail-failure" role="alert">
      <p>
        {t(
          "这条对话暂时无法显示，画布仍可使用。",
          "This conversation could not be displayed. Your canvas is still available.",
        )}
      </p>
      <small className="select-text">{translateError(message)}</small>
      <div>
        <button type="button" className="button button-ink" onClick={onRetry}>
          {t("重试", "Retry")}
        </button>
        <button type="button" className="button button-line" onClick={onClose}>
          {t("关闭详情", "Close details")}
        </button>
      </div>
    </div>
  );
};
