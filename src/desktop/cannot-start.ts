/** Why the program cannot start here, in one sentence for the person: no trace of ours would tell more. */
export class CannotStart extends Error {}
