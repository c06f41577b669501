import { BlockList, isIPv6 } from 'node:net';

/** Multicast, documentation and benchmarking addresses count as public. */
const PRIVATE_V4_RANGES = [
  range('127.0.0.0', 8, 'loopback'),
  range('10.0.0.0', 8, 'RFC1918 private'),
  range('172.16.0.0', 12, 'RFC1918 private'),
  range('192.168.0.0', 16, 'RFC1918 private'),
  range('169.254.0.0', 16, 'link-local (incl. cloud metadata 169.254.169.254)'),
  range('0.0.0.0', 8, 'unspecified / current network'),
  range('100.64.0.0', 10, 'carrier-grade NAT (shared address space)'),
];

const PRIVATE_V6_RANGES = [
  range('::1', 128, 'IPv6 loopback'),
  range('::', 128, 'IPv6 unspecified'),
  range('fe80::', 10, 'IPv6 link-local'),
  range('fc00::', 7, 'IPv6 unique-local'),
  // A block of IPv4 addresses also holds their "::ffff:" forms.
  ...PRIVATE_V4_RANGES.map(({ block, reason }) => ({ block, reason: `IPv4-mapped (${reason})` })),
];

/** Why an IP address is no public internet address; undefined when it is one. */
export function whyNotPublic(address: string): string | undefined {
  const ranges = isIPv6(address) ? PRIVATE_V6_RANGES : PRIVATE_V4_RANGES;
  return ranges.find(({ block }) => block.check(address, familyOf(address)))?.reason;
}

function range(first: string, prefixBits: number, reason: string) {
  const block = new BlockList();
  block.addSubnet(first, prefixBits, familyOf(first));
  return { block, reason };
}

function familyOf(address: string) {
  return isIPv6(address) ? 'ipv6' : 'ipv4';
}
