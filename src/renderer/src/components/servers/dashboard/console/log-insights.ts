import { normalizeLogLine } from '#shared/rules/console-line';
import { serverKindOf } from '#shared/rules/server-kinds';
import { isAddressForeign } from '#shared/rules/startup-line';
import { type CrashReportRef, extractCrashReportPath } from './crash-reports';
import {
  ADDRESS_RULE,
  ANALYSIS_RULES,
  type AnalysisRule,
  CRASH_RULE,
  type InsightAction,
  type InsightSeverity,
} from './insight-rules';
import type { LogLine } from './log-parser';

/** A problem found in a log, with advice. */
export type LogInsight = AnalysisRule & {
  /** The numbers of the lines that show the problem, in order. */
  readonly lineIndices: readonly number[];
};

interface Finding {
  readonly rules: readonly AnalysisRule[];
  readonly crashReport?: CrashReportRef;
}

/** Patterns in lower case, to match any letter case. */
const PATTERNS = ANALYSIS_RULES.map((rule) => ({
  rule,
  texts: rule.patterns.flatMap((pattern) => (typeof pattern === 'string' ? [pattern.toLowerCase()] : [])),
  forms: rule.patterns.flatMap((pattern) => (typeof pattern === 'string' ? [] : [pattern])),
}));

/** Some lines are as long as a file, but known problems appear near the beginning. */
const MAX_ANALYSED_LENGTH = 2000;

/** What players say: <Mara> Hi, * Mara waves, and all that plugins write as chat. */
const CHAT = /^(?:\[Not Secure\] )?(?:<[^<>]{1,80}>|\*)\s/;
const CHAT_THREAD = /^.{0,60}\[Async Chat Thread/;

const isChat = (raw: string): boolean => CHAT_THREAD.test(raw) || CHAT.test(normalizeLogLine(raw));

function findProblems({ raw: whole, level }: LogLine): Finding {
  const raw = whole.slice(0, MAX_ANALYSED_LENGTH);
  if (level === 'info' && isChat(raw)) return { rules: [] };
  const text = raw.toLowerCase();
  const rules = PATTERNS.filter(
    ({ texts, forms }) => texts.some((sign) => text.includes(sign)) || forms.some((form) => form.test(text)),
  ).map(({ rule }) => rule);
  return { rules, crashReport: extractCrashReportPath(raw) };
}

/** Caches the result for each line, since the log is analysed again and again. */
const findings = new WeakMap<LogLine, Finding>();

function findingOf(line: LogLine): Finding {
  const before = findings.get(line);
  if (before) return before;
  const finding = findProblems(line);
  findings.set(line, finding);
  return finding;
}

const RANKS: Readonly<Record<InsightSeverity, number>> = { error: 0, warning: 1, info: 2 };

/** When a log contains both, the certain problem replaces the guess that the game also writes. */
const BETTER_THAN: readonly (readonly [certain: AnalysisRule['id'], guess: AnalysisRule['id']])[] = [
  ['java-version-mismatch', 'missing-dependency'],
];

/** Finds the known problems in a log. `currentFile` is the name of the log file. */
export function analyzeLogs(
  lines: readonly LogLine[],
  serverType: string | undefined,
  currentFile: string,
): readonly LogInsight[] {
  const linesByRule = new Map<AnalysisRule, Set<number>>();
  const note = (rule: AnalysisRule, line: LogLine) =>
    linesByRule.set(rule, (linesByRule.get(rule) ?? new Set()).add(line.index));
  let crash: { readonly line: LogLine; readonly report: CrashReportRef } | undefined;

  const mayHaveBuilds = serverKindOf(serverType)?.hasBuilds !== false;
  for (const line of lines) {
    const { rules, crashReport } = findingOf(line);
    if (crashReport) crash = { line, report: crashReport };
    for (const rule of rules) {
      if (rule.id !== 'paper-outdated-build' || mayHaveBuilds || /paper/i.test(line.raw)) note(rule, line);
    }
  }
  if (crash) note(CRASH_RULE, crash.line);
  const ruleOf = (id: AnalysisRule['id']) => [...linesByRule.keys()].find((rule) => rule.id === id);
  const portRule = ruleOf('port-already-in-use');
  if (portRule && isAddressForeign(lines.map(({ raw }) => raw))) {
    linesByRule.set(ADDRESS_RULE, linesByRule.get(portRule) ?? new Set()).delete(portRule);
  }
  for (const [certain, guess] of BETTER_THAN) {
    const guessed = ruleOf(guess);
    if (guessed && ruleOf(certain)) linesByRule.delete(guessed);
  }

  const crashAction: InsightAction | undefined =
    crash && crash.report.fileName !== currentFile
      ? { type: 'open-crash-report', label: 'openCrashReport', payload: crash.report }
      : undefined;
  return [...linesByRule]
    .map(([rule, indices]) => ({
      ...rule,
      action: rule.id === CRASH_RULE.id ? crashAction : rule.action,
      lineIndices: [...indices].sort((a, b) => a - b),
    }))
    .sort((a, b) => RANKS[a.severity] - RANKS[b.severity]);
}
