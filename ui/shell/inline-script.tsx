// Not a client module: the page's server draws it.

/** What runs as soon as the browser has read as far, long before the page comes to life. */
export function InlineScript({ id, code, nonce }: { id?: string; code: string; nonce?: string }) {
  return (
    <script
      id={id}
      nonce={nonce}
      // The browser hides the nonce from the page, which then differs from what the server sent.
      suppressHydrationWarning
      // biome-ignore lint/security/noDangerouslySetInnerHtml: each is a constant
      dangerouslySetInnerHTML={{ __html: code }}
    />
  );
}
