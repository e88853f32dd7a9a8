type Ask = (serverId: string, mods: unknown) => Promise<boolean>;

let ask: Ask = async () => false;

/** Sets the function that tells whether the mods in a shared server's row were changed by another member. */
export const setMemberModsCheck = (given: Ask): void => {
  ask = given;
};

export const areModsOfOtherMember: Ask = (serverId, mods) => ask(serverId, mods);
