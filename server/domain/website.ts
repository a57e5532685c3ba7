/** The product's own pages. It reaches nobody until they exist. */
export const WEBSITE = "https://tavrenly.example";
