"use client";

/** One page that fails leaves the frame and the way to the others. */
export { default } from "../error.tsx";
