/** The answer of every action: what it brought, or one sentence for the developer. */
export type Outcome<T = {}> = ({ ok: true } & T) | ({ ok: false; error: string } & Partial<T>);

/** What a caught error says, whatever was thrown. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
