// Loaded when a configuration is changed: an idle service does without it.
export { isMap, parseDocument } from 'yaml';
