import { agentSignIn } from "../agent-sign-in.ts";

/** For clients that look for the sign-in at the MCP address itself. */
export const GET = () => agentSignIn((service) => service);
