import type { PlainResult } from '../../result';
import type { Request } from '../request';

export interface ProductStatusRequests {
  /** What the status page of the product's own services says, as it says it. */
  GET_PRODUCT_STATUS: Request<[], PlainResult<{ readonly data: unknown }>>;
}
