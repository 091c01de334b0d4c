export type NoteSummary = { id: string; title: string; preview: string; created: number; updated: number };
export type Note = NoteSummary & { body: string };

/** The disk refused them: so far only the program has them. */
export type UnwrittenNotes = { ids: string[]; why: string };
