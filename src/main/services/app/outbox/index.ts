export { eventUuid } from './event-id';
export { AnalyticsOutbox } from './outbox';
