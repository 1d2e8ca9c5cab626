/*
 * Catches what is thrown while the children render, keeps its message as state, and shows a
 * failure screen in their place. The button empties that state, so the children mount anew; if
 * they throw again, the screen comes back.
 */
import { Component, type ErrorInfo, type ReactNode } from "react";
import { pickText } from "#engine/language/language-store.ts";
import { translateError } from "#engine/language/translate-error.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { FailureScreen } from "../screens/failure-screen.tsx";

interface State {
  readonly failure: string | null;
}

/** The last net: whatever fails to render below it, there is a way back into the app. */
export class WorkspaceErrorBoundary extends Component<{ readonly children: ReactNode }, State> {
  override state: State = { failure: null };

  static getDerivedStateFromError(error: unknown): State {
    return { failure: messageOf(error) };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error("Workspace rendering failed", error, componentStack);
  }

  override render(): ReactNode {
    const { failure } = this.state;
    // Compared with null, so that an error with an empty message still counts as a failure and
    // doesn't render the broken children again.
    if (failure === null) return this.props.children;
    return (
      <FailureScreen
        title={pickText("画布显示遇到问题，请重新打开画布", "The canvas could not be displayed. Please reopen it.")}
        reason={translateError(failure)}
        action={pickText("重新打开画布", "Reopen canvas")}
        onAction={() => this.setState({ failure: null })}
      />
    );
  }
}
