/** The answer of every action: what it brought, or one sentence for the developer. */
export type Outcome<T = {}> = ({ ok: true } & T) | ({ ok: false; error: string } & Partial<T>);
