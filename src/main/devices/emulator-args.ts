/** What an emulator's own settings say about its renderer. */
export function avdGpuMode(config: string): string | null {
  return /^\s*hw\.gpu\.mode\s*=\s*(.*)$/m.exec(config)?.[1]?.trim() || null;
}

/** Adds to an emulator's arguments what is not said there already. */
export function emulatorArgs(
  args: string[],
  { cold, inside, gpuMode }: { cold: boolean; inside: boolean; gpuMode: string | null },
): string[] {
  const says = (...options: string[]) => options.some((option) => args.includes(option));
  return [
    ...args,
    ...(cold && !says('-no-snapshot-load') ? ['-no-snapshot-load'] : []),
    ...(inside && !says('-no-window', '-qt-hide-window') ? ['-no-window'] : []),
    // Without a window an emulator draws in software unless told otherwise; one that asks for a renderer keeps it.
    ...(inside && !says('-gpu') && (!gpuMode || gpuMode === 'auto') ? ['-gpu', 'host'] : []),
  ];
}
