/** Lines of a log file that are drawn when it is opened. */
export const INITIAL_RENDER_LIMIT = 2000;
/** Lines that the console holds; the oldest make room for new ones. */
export const MAX_LOG_LINES = 5000;
/** Commands that can be called back. */
export const MAX_COMMAND_HISTORY = 20;
/** Pixels from the end that still count as being there. */
export const SCROLL_BOTTOM_THRESHOLD = 5;
/** New lines are gathered for this long and then drawn together. */
export const LOG_FLUSH_INTERVAL_MS = 50;
/** The log is examined this long after new lines began to arrive … */
export const ANALYSIS_DEBOUNCE_MS = 2000;
/** … and at once when there are this many. */
export const ANALYSIS_LINE_THRESHOLD = 200;
