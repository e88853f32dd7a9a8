/** Lines of a log file that are drawn when the file is opened. */
export const INITIAL_RENDER_LIMIT = 2000;
/** Lines that the console keeps; the oldest are dropped. */
export const MAX_LOG_LINES = 5000;
/** Commands kept in the history. */
export const MAX_COMMAND_HISTORY = 20;
/** Distance from the end, in pixels, that still counts as scrolled to the end. */
export const SCROLL_BOTTOM_THRESHOLD = 5;
/** New lines are collected for this long and then drawn together. */
export const LOG_FLUSH_INTERVAL_MS = 50;
/** The log is analysed this long after new lines began to arrive … */
export const ANALYSIS_DEBOUNCE_MS = 2000;
/** … or as soon as this many lines have arrived. */
export const ANALYSIS_LINE_THRESHOLD = 200;
