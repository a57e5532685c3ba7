/** What both interfaces get to see of a request. */
export interface Asked {
  method: string;
  /** Below the interface's own address: "tasks", "rpc/delete_account", "factors/ID/verify". */
  path: string;
  query: URLSearchParams;
  headers: Partial<Record<string, string>>;
  body: unknown;
}

export interface Answer {
  status: number;
  /** JSON: an object, or text that Postgres has made. */
  body?: object | string;
  headers?: Record<string, string>;
}

/** An answer that undoes what its request has changed. */
export class Refusal extends Error {
  readonly status: number;
  readonly code: string;
  readonly details: string | null;
  readonly hint: string | null;

  constructor(status: number, code: string, message: string, more: { details?: string; hint?: string } = {}) {
    super(message);
    this.status = status;
    this.code = code;
    this.details = more.details ?? null;
    this.hint = more.hint ?? null;
  }
}
