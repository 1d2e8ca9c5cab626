import "./pointing-hand.css";

/** A hand with its forefinger up. The finger's tip is at 9.5, 2.5 on a grid of 24. */
export const PointingHand = () => (
  <svg className="pointing-hand" viewBox="0 0 24 24" aria-hidden="true" focusable="false">
    <path d="M8 14V4a1.5 1.5 0 0 1 3 0v6.2a1.5 1.5 0 0 1 3-.1v.8a1.5 1.5 0 0 1 2.9.1v.8a1.4 1.4 0 0 1 2.8.2v3.6c0 3.6-2.4 6-5.8 6h-1.2c-2 0-3.6-.9-4.7-2.5l-3.6-5.3a1.5 1.5 0 0 1 2.3-1.9L8 14Z" />
    <path d="M11 10.2v2.4M14 10.9v1.9M16.9 11.8v1.3" />
  </svg>
);
