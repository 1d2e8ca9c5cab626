import "./screens.css";

interface FailureScreenProps {
  readonly title: string;
  readonly reason: string;
  /** The words on the one button. */
  readonly action: string;
  readonly onAction: () => void;
}

/** Fills the window in place of a workspace that cannot be shown. */
export const FailureScreen = ({ title, reason, action, onAction }: FailureScreenProps) => (
  <main className="failure-screen">
    <div role="alert">
      <h1>{title}</h1>
      <p>{reason}</p>
      <button type="button" className="button button-line" onClick={onAction}>
        {action}
      </button>
    </div>
  </main>
);
