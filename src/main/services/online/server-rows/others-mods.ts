type Ask = (serverId: string, mods: unknown) => Promise<boolean>;

let ask: Ask = async () => false;

/** Sets who knows whether the mods in the row of a shared server are what another member has chosen meanwhile. */
export const followOthersMods = (given: Ask): void => {
  ask = given;
};

export const areOthersMods: Ask = (serverId, mods) => ask(serverId, mods);
