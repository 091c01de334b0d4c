export function openAgent(faults?: object): {
  write(text: string): void;
  answered(): Promise<void>;
  screen(): { cols: number; lines: string[] };
  heard(kind: 'took' | 'chose' | 'typed'): string[];
  end(): void;
  readonly ended: boolean;
};
