interface InterfaceAddress {
  readonly family: string;
  readonly internal: boolean;
  readonly address: string;
}

/** Whether one of the addresses is a public IPv6 address. */
export const hasUsablePublicIpv6 = (addresses: readonly InterfaceAddress[]): boolean =>
  addresses.some(
    ({ family, internal, address }) => family === 'IPv6' && !internal && /^[23][0-9a-f]{3}:/i.test(address),
  );
