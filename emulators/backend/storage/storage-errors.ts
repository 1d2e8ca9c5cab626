/** What the storage clients know: the status line says 400, the body says what is meant. */
export class StorageFailure extends Error {
  readonly statusCode: string;
  readonly kind: string;

  constructor(statusCode: string, kind: string, message: string) {
    super(message);
    this.statusCode = statusCode;
    this.kind = kind;
  }
}

export const notFound = (): StorageFailure => new StorageFailure("404", "not_found", "Object not found");

export const storageErrorResponse = (error: unknown): Response => {
  const failure = error instanceof StorageFailure ? error : failureOfDatabase(error);
  if (!failure) throw error;
  const { statusCode, kind, message } = failure;
  return Response.json({ statusCode, error: kind, message }, { status: 400 });
};

const failureOfDatabase = (error: unknown): StorageFailure | null => {
  const { code, message = "" } = error as { readonly code?: string; readonly message?: string };
  if (code === "42501") return new StorageFailure("403", "Unauthorized", message);
  if (code === "23505") return new StorageFailure("409", "Duplicate", "The resource already exists");
  // Texts that the database cannot hold, such as a name with a zero byte.
  return code?.startsWith("22") ? new StorageFailure("400", "invalid_request", message) : null;
};
