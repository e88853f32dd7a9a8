export { eventUuid } from './event-id';
export { AnalyticsOutbox, type OutboxEntry } from './outbox';
