import { useLayoutEffect, useRef, useState } from "react";

/** The inner width of the element that gets the ref, which stands as long as the calling component. */
export function useWidth<Element extends HTMLElement = HTMLDivElement>(initial: number) {
  const ref = useRef<Element>(null);
  const [width, setWidth] = useState(initial);
  useLayoutEffect(() => {
    const element = ref.current!;
    const measure = () => setWidth(element.clientWidth);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return [ref, width] as const;
}
