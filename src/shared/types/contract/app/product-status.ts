import type { PlainResult } from '../../result';
import type { Request } from '../request';

export interface ProductStatusRequests {
  /** The unchanged response of the product's status page. */
  GET_PRODUCT_STATUS: Request<[], PlainResult<{ readonly data: unknown }>>;
}
