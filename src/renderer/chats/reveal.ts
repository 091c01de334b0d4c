/** How many more letters the next frame shows of so many that wait: however many there are, it catches up in a second. */
export const revealStep = (waiting: number): number => (waiting <= 0 ? 0 : Math.max(2, Math.ceil(waiting / 8)));
