/** What the framework calls in the browser as soon as a page is asked for. */
export { onPageAsked as onRouterTransitionStart } from "../ui/shell/refresh.ts";
