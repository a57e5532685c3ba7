import { hasHost } from "../../account/service.ts";
import type { Translator } from "../../domain/translate.ts";

export type SettingsSectionId =
  | "account"
  | "security"
  | "computers"
  | "data"
  | "appearance"
  | "notifications"
  | "planning"
  | "preferences"
  | "computer"
  | "sessions"
  | "projects"
  | "mcp";

type SettingsEntry = { id: SettingsSectionId; label: string; hint: string };

/** The first group has no label. */
export type SettingsGroup = { label?: string; pages: SettingsEntry[] };

type Mode = {
  /** Somebody is signed in. */
  account: boolean;
  /** The planner runs on its user's computer. */
  desktop: boolean;
};

/** The sections of the settings, in the order in which they are listed. */
export function settingsMenu({ account: isSignedIn, desktop }: Mode, t: Translator): SettingsGroup[] {
  const account: SettingsEntry = {
    id: "account",
    label: t("Account"),
    hint: isSignedIn
      ? t("Who you're signed in as, and the computers signed in to your account.")
      : t("Use Tavrenly on your other computers and in the browser too."),
  };
  const security: SettingsEntry = {
    id: "security",
    label: t("Security"),
    hint: t("Two-factor sign-in and your password."),
  };
  const computers: SettingsEntry = {
    id: "computers",
    label: t("Computers"),
    hint: t("Your computers, their agents and sessions."),
  };
  const data: SettingsEntry = {
    id: "data",
    label: t("Data"),
    hint: isSignedIn
      ? t("What your account holds, moving it, and starting over.")
      : t("What this computer keeps, and starting over."),
  };
  const notifications: SettingsEntry = {
    id: "notifications",
    label: t("Notifications"),
    hint: t("When a session needs you, wherever you are."),
  };
  return [
    { pages: isSignedIn ? [account, security, computers, data] : [account, computers, data] },
    {
      label: t("Preferences"),
      pages: [
        { id: "appearance", label: t("Appearance"), hint: t("How Tavrenly looks here.") },
        ...(isSignedIn ? [notifications] : []),
        {
          id: "planning",
          label: t("Planning"),
          hint: t("The time the auto-planner fills with focus blocks."),
        },
        {
          id: "preferences",
          label: t("How you work"),
          hint: t("What agents follow when they plan your time and write tasks for you."),
        },
      ],
    },
    desktop ? thisComputer(isSignedIn, t) : agents(t),
  ];
}

const cloudMcpHint = (t: Translator) => t("How Claude Code, Codex and other agents reach Tavrenly Cloud.");

const thisComputer = (isSignedIn: boolean, t: Translator): SettingsGroup => ({
  label: t("This computer"),
  pages: [
    {
      id: "computer",
      label: t("General"),
      hint: t("This computer's name, and what it does when asked from elsewhere."),
    },
    { id: "sessions", label: t("Sessions"), hint: t("How agent sessions start on this computer.") },
    {
      id: "projects",
      label: t("Projects"),
      hint: t("Area workspaces and each project's folder, agent and MCP servers on this computer."),
    },
    {
      id: "mcp",
      label: t("MCP server"),
      hint: isSignedIn && hasHost() ? cloudMcpHint(t) : t("How Claude Code and Codex reach Tavrenly."),
    },
  ],
});

/** A host has no computer of its user's: what is set there is the account's. */
const agents = (t: Translator): SettingsGroup => ({
  label: t("Agents"),
  pages: [
    { id: "sessions", label: t("Sessions"), hint: t("Where agent sessions run.") },
    { id: "projects", label: t("Projects"), hint: t("Each project's default agent.") },
    { id: "mcp", label: t("MCP server"), hint: cloudMcpHint(t) },
  ],
});
