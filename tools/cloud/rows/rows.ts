/*
 * Answers a request for rows or a procedure by way of a single SQL statement. `statementFor`
 * builds it from the schema, `actAs` gives the transaction the asker's role and claims, and the
 * one row that comes back becomes an `Answer`. Errors from Postgres become a `Refusal` with a
 * fitting status.
 */
import { messages, type PGlite, type Transaction } from "@electric-sql/pglite";
import { type Answer, type Asked, Refusal } from "../exchange.ts";
import type { Claims } from "../sign-in/tokens.ts";
import { readSchema } from "./schema.ts";
import { statementFor, wantsOne } from "./statement.ts";

interface Result {
  found: number;
  body: string | null;
  total?: number;
}

/** `/rest/v1`: each request is one statement in a transaction of its own, run with the rights of whoever asks. */
export async function rowInterface(database: PGlite) {
  // Read once, so tables and functions made later stay unknown to this interface.
  const schema = await readSchema(database);

  return async (asked: Asked, claims: Claims | null): Promise<Answer> => {
    const { sql, values } = statementFor(schema, asked);
    try {
      const result = await database.transaction(async (tx) => {
        // Has to come before the statement, which would otherwise run with the connection's own
        // rights.
        await actAs(tx, claims, isRead(asked));
        const { rows } = await tx.query<Result>(sql, values);
        const { found } = rows[0]!;
        // Thrown inside the transaction, so a write that hit two rows where one was wanted is
        // rolled back.
        if (found !== 1 && wantsOne(asked)) {
          const details = `The result contains ${found} rows`;
          throw new Refusal(406, "PGRST116", "Cannot coerce the result to a single JSON object", { details });
        }
        return rows[0]!;
      });
      return answerOf(asked, result);
    } catch (error) {
      throw error instanceof messages.DatabaseError ? refusalOf(error, claims !== null) : error;
    }
  };
}

function isRead({ method }: Asked): boolean {
  return method === "GET" || method === "HEAD";
}

/**
 * The `true` in each `set_config` limits it to this transaction, so the next request on the same
 * connection doesn't inherit the role.
 */
async function actAs(tx: Transaction, claims: Claims | null, onlyReads: boolean) {
  const { role } = claims ?? { role: "anon" };
  await tx.query(
    `select set_config('role', $1, true), set_config('request.jwt.claims', $2, true),
      set_config('transaction_read_only', $3, true)`,
    [role, JSON.stringify(claims ?? { role }), onlyReads ? "on" : "off"],
  );
}

function answerOf(asked: Asked, { body, total }: Result): Answer {
  const creates = asked.method === "POST" && !asked.path.startsWith("rpc/");
  if (body === null && !isRead(asked)) return { status: creates ? 201 : 204 };
  const headers: Answer["headers"] = total === undefined ? {} : { "Content-Range": `*/${total}` };
  return { status: creates ? 201 : 200, headers, body: body ?? undefined };
}

function refusalOf({ code = "", message, detail, hint }: messages.DatabaseError, signedIn: boolean): Refusal {
  const conflict = code === "23503" || code === "23505";
  const forbidden = code === "42501" && (signedIn ? 403 : 401);
  // 42501 gives 403, or 401 without claims; 23505 gives 409; others, such as 22P02, give 400.
  return new Refusal(forbidden || (conflict ? 409 : 400), code, message, { details: detail, hint });
}
