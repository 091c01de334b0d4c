import type { ProjectFiles } from './project-files.ts';

/** A picture that may be a project's icon: a file, or a drawing made from one. */
export type IconCandidate =
  /** A glyph is meant to lie on somebody else's ground. */
  { file: string; glyph?: boolean } | { svg: string };

/** Looks for the icons of one kind of project in a folder, likely ones first, and reads no further than it is asked. */
export type IconFinder = (files: ProjectFiles, base: string) => AsyncIterable<IconCandidate>;
