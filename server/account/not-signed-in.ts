export class NotSignedIn extends Error {
  override name = "NotSignedIn";
  constructor(message = "Sign in to Tavrenly first.") {
    super(message);
  }
}

/** By its name: the framework loads this module more than once. */
export const isNotSignedIn = (failure: unknown) => failure instanceof Error && failure.name === "NotSignedIn";

export const UNVERIFIED = "Couldn't verify your Tavrenly sign-in. Try again in a moment, or sign out.";
