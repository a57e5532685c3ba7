/** Google's G in its four colours. */
export function GoogleMark() {
  return (
    <svg viewBox="0 0 48 48" width={16} height={16} aria-hidden="true" fill="none" strokeWidth={8}>
      <path stroke="#ea4335" d="M9.3 16.5A16.5 16.5 0 0 1 35.7 12.3" />
      <path stroke="#fbbc05" d="M9.3 31.5A16.5 16.5 0 0 1 9.3 16.5" />
      <path stroke="#34a853" d="M35.2 36.2A16.5 16.5 0 0 1 9.3 31.5" />
      <path stroke="#4285f4" d="M24 24H40.5A16.5 16.5 0 0 1 35.2 36.2" />
    </svg>
  );
}
