import { type CrashReportRef, extractCrashReportPath } from './crash-reports';
import {
  ANALYSIS_RULES,
  type AnalysisRule,
  CRASH_RULE,
  type InsightAction,
  type InsightSeverity,
} from './insight-rules';
import type { LogLine } from './log-parser';

/** A trouble that a log tells of, with the way out of it. */
export type LogInsight = AnalysisRule & {
  /** The lines that tell of it, by their numbers, in their order. */
  readonly lineIndices: readonly number[];
};

interface Finding {
  readonly rules: readonly AnalysisRule[];
  readonly crashReport?: CrashReportRef;
}

/** In lower case, so that every letter case is found. */
const SIGNS = ANALYSIS_RULES.map((rule) => ({
  rule,
  texts: rule.patterns.flatMap((pattern) => (typeof pattern === 'string' ? [pattern.toLowerCase()] : [])),
  forms: rule.patterns.flatMap((pattern) => (typeof pattern === 'string' ? [] : [pattern])),
}));

/** Some lines are as long as a file. No known trouble is told as late as that. */
const LOOKED_AT = 2000;

function look(raw: string): Finding {
  const text = raw.slice(0, LOOKED_AT).toLowerCase();
  const rules = SIGNS.filter(
    ({ texts, forms }) => texts.some((sign) => text.includes(sign)) || forms.some((form) => form.test(text)),
  ).map(({ rule }) => rule);
  return { rules, crashReport: extractCrashReportPath(raw.slice(0, LOOKED_AT)) };
}

/** A line is looked at once, however often the log that it stands in is analysed. */
const known = new WeakMap<LogLine, Finding>();

function findingOf(line: LogLine): Finding {
  const before = known.get(line);
  if (before) return before;
  const finding = look(line.raw);
  known.set(line, finding);
  return finding;
}

const RANKS: Readonly<Record<InsightSeverity, number>> = { error: 0, warning: 1, info: 2 };

/** Troubles of which games also write a wrong guess. */
const BETTER_THAN: readonly (readonly [certain: AnalysisRule['id'], guess: AnalysisRule['id']])[] = [
  ['wrong-server-ip', 'port-already-in-use'],
  ['java-version-mismatch', 'missing-dependency'],
];

/** Tells what is wrong with a server by its log. `currentFile` is the file that the lines come from. */
export function analyzeLogs(
  lines: readonly LogLine[],
  serverType: string | undefined,
  currentFile: string,
): readonly LogInsight[] {
  const found = new Map<AnalysisRule, Set<number>>();
  const note = (rule: AnalysisRule, line: LogLine) =>
    found.set(rule, (found.get(rule) ?? new Set()).add(line.index));
  let crash: { readonly line: LogLine; readonly report: CrashReportRef } | undefined;

  const mayBePaper = !serverType || serverType.toLowerCase() === 'paper';
  for (const line of lines) {
    const { rules, crashReport } = findingOf(line);
    if (crashReport) crash = { line, report: crashReport };
    for (const rule of rules) {
      if (rule.id !== 'paper-outdated-build' || mayBePaper || /paper/i.test(line.raw)) note(rule, line);
    }
  }
  if (crash) note(CRASH_RULE, crash.line);
  for (const [certain, guess] of BETTER_THAN) {
    const ruleOf = (id: AnalysisRule['id']) => [...found.keys()].find((rule) => rule.id === id);
    const guessed = ruleOf(guess);
    if (guessed && ruleOf(certain)) found.delete(guessed);
  }

  const crashAction: InsightAction | undefined =
    crash && crash.report.fileName !== currentFile
      ? { type: 'open-crash-report', label: 'openCrashReport', payload: crash.report }
      : undefined;
  return [...found]
    .map(([rule, indices]) => ({
      ...rule,
      action: rule.id === CRASH_RULE.id ? crashAction : rule.action,
      lineIndices: [...indices].sort((a, b) => a - b),
    }))
    .sort((a, b) => RANKS[a.severity] - RANKS[b.severity]);
}
