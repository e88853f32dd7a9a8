// Import this file on demand, to save memory in idle services. A bundled `import('yaml')` has no named exports.
export { parse } from 'yaml';
