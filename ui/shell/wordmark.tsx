"use client";

import { type CSSProperties, useId } from "react";
import geometry from "./brand-geometry.json" with { type: "json" };

const { viewBox, imageWidth, imageHeight, letters } = geometry;
const [, top, , height] = viewBox.split(" ").map(Number);

function roleOf(index: number): string | undefined {
  if (index === 0) return undefined;
  return index === letters.length - 1 ? "brand-wordmark__tail" : "brand-wordmark__letter";
}

/** The product's name, cut letter by letter from its artwork and painted in the colour of the text around it. */
export function BrandWordmark({ className = "" }: { className?: string }) {
  const id = useId().replaceAll(":", "");
  return (
    <svg
      viewBox={viewBox}
      role="img"
      aria-label="Tavrenly"
      fill="currentColor"
      className={`brand-wordmark ${className}`}
    >
      {/* Dark ink lets the paint through, the light ground hides it. */}
      <filter id={`${id}-invert`} colorInterpolationFilters="sRGB">
        <feColorMatrix values="-1 0 0 0 1  0 -1 0 0 1  0 0 -1 0 1  0 0 0 1 0" />
      </filter>
      <mask
        id={`${id}-ink`}
        maskUnits="userSpaceOnUse"
        x={0}
        y={0}
        width={imageWidth}
        height={imageHeight}
        style={{ maskType: "luminance" }}
      >
        <image
          href="/brand/tavrenly-wordmark.png"
          width={imageWidth}
          height={imageHeight}
          filter={`url(#${id}-invert)`}
        />
      </mask>
      {letters.map(({ letter, left, right }, index) => (
        <g
          key={letter}
          className={roleOf(index)}
          style={
            {
              "--letter-delay": `${350 + 65 * index}ms`,
              "--letter-start": `${letters[0]!.left - left}px`,
            } as CSSProperties
          }
        >
          <rect x={left} y={top} width={right - left} height={height} mask={`url(#${id}-ink)`} />
        </g>
      ))}
    </svg>
  );
}
