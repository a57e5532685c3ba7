import { answerAgent } from "../../../mcp/endpoint.ts";

export { answerAgent as DELETE, answerAgent as GET, answerAgent as POST };
