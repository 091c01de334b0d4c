import { fileURLToPath } from 'node:url';
import { withoutEscapes } from '../../shared/escapes.ts';
import { lineOwner } from '../../shared/line-owner.ts';
import type { BuildProblem } from '../../shared/tasks.ts';

/** What one line, or two, say about a place in a file, before anyone has looked whether the file exists. */
export type Finding = Omit<BuildProblem, 'taskId'>;

interface Matcher {
  name: string;
  /** `headline` is the last line that this matcher announced a problem by: it told what it is, or in which file. */
  match(line: string, headline: string | null): Finding | null;
  /** Whether the other half stands in one of the next lines. */
  announces?(line: string): boolean;
  /** Its headline is a file's, and holds for all the problems below it. */
  lists?: true;
}

const severityOf = (word: string): Finding['severity'] => {
  const lower = word.toLowerCase();
  return lower.endsWith('error') || lower === 'e' ? 'error' : lower.startsWith('w') ? 'warning' : 'info';
};

function finding(
  file: string,
  line: string,
  column: string | undefined,
  severity: string,
  message: string,
  source: string,
) {
  return { file, line: Number(line), column: Number(column ?? 1), severity: severityOf(severity), message, source };
}

const KOTLIN = /^([ew]): (file:\/\/\/.+?):(\d+):(\d+):? (.+)$/;
const KOTLIN_BEFORE_2 = /^([ew]): (\/.+?): \((\d+), (\d+)\): (.+)$/;
/** What reads the annotations says it in a form of its own: a wrong query of a database, say. */
const KSP = /^([ew]): \[ksp\] (\/.+?):(\d+): (.+)$/;
const JAVAC = /^(\/.+?):(\d+): (error|warning): (.+)$/;
const ANDROID_RESOURCE = /^(?:(?:ERROR|WARNING): ?)?(\/.+?):(\d+)(?::(\d+))?(?:-[\d:]+)?: AAPT: (error|warning): (.+)$/;

const gradle: Matcher = {
  name: 'tarvik.gradle',
  match(line) {
    const kotlin = KOTLIN.exec(line);
    if (kotlin) {
      const [, severity, address, row, column, message] = kotlin as unknown as string[];
      return finding(pathOf(address!), row!, column, severity!, message!, 'kotlin');
    }
    const older = KOTLIN_BEFORE_2.exec(line);
    if (older) return finding(older[2]!, older[3]!, older[4], older[1]!, older[5]!, 'kotlin');
    const annotated = KSP.exec(line);
    if (annotated) return finding(annotated[2]!, annotated[3]!, undefined, annotated[1]!, annotated[4]!, 'ksp');
    const java = JAVAC.exec(line);
    if (java) return finding(java[1]!, java[2]!, undefined, java[3]!, java[4]!, 'java');
    const resource = ANDROID_RESOURCE.exec(line);
    return resource && finding(resource[1]!, resource[2]!, resource[3], resource[4]!, resource[5]!, 'android');
  },
};

const RUSTC_HEADLINE = /^(error|warning)(?:\[(\w+)\])?: (.+)$/;
const RUSTC_PLACE = /^\s*--> (.+?):(\d+):(\d+)$/;

const rustc: Matcher = {
  name: 'tarvik.rustc',
  announces: (line) => RUSTC_HEADLINE.test(line),
  match(line, headline) {
    const place = headline && RUSTC_PLACE.exec(line);
    if (!place) return null;
    const [, severity, code, message] = RUSTC_HEADLINE.exec(headline) as unknown as string[];
    return finding(place[1]!, place[2]!, place[3], severity!, message!, code ? `rustc ${code}` : 'rustc');
  },
};

const TSC = /^(.+?)(?:\((\d+),(\d+)\): |:(\d+):(\d+) - )(error|warning) (TS\d+): (.+)$/;

const tsc: Matcher = {
  name: 'tarvik.tsc',
  match(line) {
    const found = TSC.exec(line);
    if (!found) return null;
    const [, file, row, column, prettyRow, prettyColumn, severity, code, message] = found;
    return finding(file!, (row ?? prettyRow)!, column ?? prettyColumn, severity!, message!, `tsc ${code}`);
  },
};

const GCC = /^(.+?):(\d+):(\d+): ((?:fatal )?error|warning|note): (.+)$/;

const gcc: Matcher = {
  name: 'tarvik.gcc',
  match(line) {
    const found = GCC.exec(line);
    return found && finding(found[1]!, found[2]!, found[3], found[4]!, found[5]!, 'gcc');
  },
};

const GO = /^(?:vet: )?(\S.*?\.go):(\d+):(\d+): (.+)$/;

const go: Matcher = {
  name: 'tarvik.go',
  match(line) {
    const found = GO.exec(line);
    return found && finding(found[1]!, found[2]!, found[3], 'error', found[4]!, 'go');
  },
};

/** The compiler's own form, and the two of its analyser. */
const DART = /^(\S.*?\.dart):(\d+):(\d+): (Error|Warning): (.+)$/;
const DART_ANALYSIS = /^\s*(error|warning|info) (?:•|-) (.+)$/;
const DART_PLACE = /^(.+\.dart):(\d+):(\d+)$/;

const dart: Matcher = {
  name: 'tarvik.dart',
  match(line) {
    const compiled = DART.exec(line);
    if (compiled) return finding(compiled[1]!, compiled[2]!, compiled[3], compiled[4]!, compiled[5]!, 'dart');
    const [, severity, rest] = DART_ANALYSIS.exec(line) ?? [];
    const parts = rest?.split(/ (?:•|-) /) ?? [];
    const place = parts.map((part) => DART_PLACE.exec(part)).find((match) => match !== null);
    if (!place) return null;
    const [message, ...rule] = parts.filter((part) => part !== place[0]);
    return finding(place[1]!, place[2]!, place[3], severity!, message!, ['dart', rule.at(-1)].join(' ').trim());
  },
};

const ESLINT = /^\s+(\d+):(\d+)\s+(error|warning)\s+(.+?)(?:\s{2,}(\S+))?$/;

const eslint: Matcher = {
  name: 'tarvik.eslint',
  lists: true,
  announces: (line) => /^\/.*\.\w+$/.test(line),
  match(line, headline) {
    const found = ESLINT.exec(line);
    if (!found || headline === null) return null;
    const [, row, column, severity, message, rule] = found;
    return finding(headline, row!, column, severity!, message!, rule ? `eslint ${rule}` : 'eslint');
  },
};

const MAVEN = /^\[(ERROR|WARNING)\] (\/.+?):\[(\d+),(\d+)\] (.+)$/;

const maven: Matcher = {
  name: 'tarvik.maven',
  match(line) {
    const found = MAVEN.exec(line);
    return found && finding(found[2]!, found[3]!, found[4], found[1]!, found[5]!, 'maven');
  },
};

const MATCHERS = [gradle, rustc, tsc, gcc, go, dart, eslint, maven];

/** No line without one of these is a problem: most output is passed over without being cut into lines. */
const TRACE =
  /error|warning|note: |--> |\.go:\d|^\s*info |(?:^|[:\]] )(?:\x1b\[[\d;]*m)*(?:\/|[ew]: )|change detected|\x1b(?:c|\[2J)/im;
/** A watcher begins anew: what it complained about before is mended, or will be said again. */
const AFRESH = /\bchange detected\b|\x1b(?:c|\[2J)/i;
const LONGEST_LINE = 8_192;

interface Headline {
  by: Matcher;
  line: string;
  owner: string | undefined;
}

/** Reads one stream of a program's output as it comes and tells the places in files it complains about. */
export class ProblemReader {
  #matchers: Matcher[];
  #unfinished = '';
  #headline: Headline | null = null;

  /** `names` absent: every matcher. `owner` is whose line it was, where several packages speak. */
  constructor(
    private found: (finding: Finding, owner?: string) => void,
    names?: string[],
    private afresh: () => void = () => {},
  ) {
    this.#matchers = names ? MATCHERS.filter((matcher) => names.includes(matcher.name)) : MATCHERS;
  }

  read(chunk: string): void {
    const end = chunk.lastIndexOf('\n');
    if (end < 0) {
      this.#keep(this.#unfinished + chunk);
      return;
    }
    const text = this.#unfinished + chunk.slice(0, end);
    this.#keep(chunk.slice(end + 1));
    if (TRACE.test(text)) for (const line of text.split('\n')) this.#readLine(line);
    else this.#headline = null;
  }

  /** The last line counts too when the program ended without finishing it. */
  end(): void {
    this.#readLine(this.#unfinished);
    this.#unfinished = '';
  }

  #keep(unfinished: string): void {
    this.#unfinished = unfinished.length > LONGEST_LINE ? unfinished.slice(0, LONGEST_LINE) : unfinished;
  }

  #readLine(raw: string): void {
    if (AFRESH.test(raw)) this.afresh();
    const plain = withoutEscapes(raw.slice(0, LONGEST_LINE)).trimEnd();
    const line = plain.slice(plain.lastIndexOf('\r') + 1);
    if (!line) {
      this.#headline = null;
      return;
    }
    const owner = lineOwner(line);
    if (owner && this.#readText(line.slice(owner.length), owner.name)) return;
    this.#readText(line);
  }

  /** Whether that was a problem, or announced one. */
  #readText(text: string, owner?: string): boolean {
    const headline = this.#headline?.owner === owner ? this.#headline : null;
    for (const matcher of this.#matchers) {
      const finding = matcher.match(text, headline?.by === matcher ? headline.line : null);
      if (finding) {
        if (!matcher.lists) this.#headline = null;
        this.found(finding, owner);
        return true;
      }
    }
    const by = this.#matchers.find((matcher) => matcher.announces?.(text));
    if (by) this.#headline = { by, line: text, owner };
    return by !== undefined;
  }
}

function pathOf(address: string): string {
  try {
    return fileURLToPath(address);
  } catch {
    // Compilers print the path as it is: a "%" in it need not be an escape.
    return address.slice('file://'.length);
  }
}
