import type { KnownColumns } from './rows';

type Column = keyof KnownColumns;
type Find = (serverId: string, row: KnownColumns) => Promise<readonly Column[]>;

let find: Find = async () => [];

/**
 * Sets the function that finds the columns of a shared server's row that another computer has changed, and that this one
 * has not taken over yet.
 */
export const setFindColumnsChangedElsewhere = (given: Find): void => {
  find = given;
};

export const findColumnsChangedElsewhere: Find = (serverId, row) => find(serverId, row);
