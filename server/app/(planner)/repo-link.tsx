import { Icon } from "../../../ui/shell/icons.tsx";
import { repoLink } from "../../domain/repo-form.ts";
import { getTranslation } from "../translation.ts";

/** Leads to the web page of a repository, where it has one. */
export async function RepoLink({ repo }: { repo: string | null }) {
  const t = await getTranslation();
  const link = repoLink(repo);
  if (!link) return null;
  return (
    <a
      className="btn small max-w-60"
      href={link.url}
      target="_blank"
      rel="noreferrer"
      title={t("Open {0}", [link.label])}
      aria-label={t("Repository {0}", [link.label])}
    >
      <Icon name="external" size={13} />
      <span className="wide truncate">{link.label}</span>
    </a>
  );
}
