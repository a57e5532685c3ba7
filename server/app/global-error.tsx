"use client";

import { useEffect } from "react";
import FailedPage, { type Failed } from "./error.tsx";
import "../../ui/shell/theme.css";

/** Stands in for the whole document when even its layout failed. It knows neither language nor theme. */
export default function FailedDocument(failed: Failed) {
  // What would have taken the held keys over is gone, and so is what they were meant for.
  useEffect(() => void window.tavrenlyEarly?.release(), []);
  return (
    <html lang="en" data-theme="dark">
      <body>
        <FailedPage {...failed} />
      </body>
    </html>
  );
}
