export type NoteSummary = { id: string; title: string; preview: string; created: number; updated: number };
export type Note = NoteSummary & { body: string };
