const closedEnvelope =
  "M3.6 4.6h12.8A1.3 1.3 0 0 1 17.7 5.9v8.6a1.3 1.3 0 0 1-1.3 1.3H3.6a1.3 1.3 0 0 1-1.3-1.3V5.9a1.3 1.3 0 0 1 1.3-1.3ZM2.8 6.2 10 11.4l7.2-5.2";
const envelopeWithOpenCorner =
  "M11.4 4.6H3.6a1.3 1.3 0 0 0-1.3 1.3v8.6a1.3 1.3 0 0 0 1.3 1.3h12.8a1.3 1.3 0 0 0 1.3-1.3V8.4M2.8 6.2 10 11.4l3.4-2.4";

export const ReadStatusIcon = ({ unread }: { readonly unread: boolean }) => (
  <svg className="read-status-icon" viewBox="0 0 20 20" aria-hidden="true">
    <path d={unread ? envelopeWithOpenCorner : closedEnvelope} />
    {unread && <circle cx="16.5" cy="3.5" r="2.5" />}
  </svg>
);
