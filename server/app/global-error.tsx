"use client";

import FailedPage from "./error.tsx";
import "../../ui/shell/theme.css";

/** Stands in for the whole document when even its layout failed. It knows neither language nor theme. */
export default function FailedDocument({ retry }: { retry: () => void }) {
  return (
    <html lang="en" data-theme="dark">
      <body>
        <FailedPage retry={retry} />
      </body>
    </html>
  );
}
