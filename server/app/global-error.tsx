"use client";

import FailedPage, { type Failed } from "./error.tsx";
import "../../ui/shell/theme.css";

/** Stands in for the whole document when even its layout failed. It knows neither language nor theme. */
export default function FailedDocument(failed: Failed) {
  return (
    <html lang="en" data-theme="dark">
      <body>
        <FailedPage {...failed} />
      </body>
    </html>
  );
}
