import { cloudMcpUrl } from "../../../account/service.ts";
import { agentSignIn } from "../agent-sign-in.ts";

/** Tells an agent that knows only the MCP address where it signs in. */
export const GET = () =>
  agentSignIn(({ issuer }) => ({
    resource: cloudMcpUrl(),
    // As the service names itself, which may be at another address than ours for it: clients compare.
    authorization_servers: [issuer],
    bearer_methods_supported: ["header"],
  }));
