/** A line that forks into two. The same colours in both themes; its size comes from the class. */
export const AppLogo = ({ className = "" }: { readonly className?: string }) => (
  <svg className={`app-logo ${className}`.trim()} viewBox="0 0 1024 1024" aria-hidden="true" focusable="false">
    <rect x="32" y="32" width="960" height="960" rx="224" fill="#0F172A" />
    <path
      d="M250 512H470L754 322M470 512 754 702"
      fill="none"
      stroke="#F8FAFC"
      strokeWidth="88"
      strokeLinecap="round"
      strokeLinejoin="round"
    />
    <g fill="#22D3EE">
      <circle cx="250" cy="512" r="82" />
      <circle cx="754" cy="322" r="82" />
      <circle cx="754" cy="702" r="82" />
    </g>
  </svg>
);
