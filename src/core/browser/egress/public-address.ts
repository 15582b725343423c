import { BlockList, isIP } from 'node:net'
import { networkInterfaces } from 'node:os'

type Ranges = readonly (readonly [network: string, prefix: number])[]

const specialIpv4: Ranges = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['168.63.129.16', 32],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['192.88.99.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 4],
  ['240.0.0.0', 4],
]
const specialIpv6: Ranges = [
  ['2001::', 23],
  ['2001:db8::', 32],
  ['2002::', 16],
  ['3fff::', 20],
]

function listOf(ranges: Ranges, family: 'ipv4' | 'ipv6'): BlockList {
  const list = new BlockList()
  for (const [network, prefix] of ranges) list.addSubnet(network, prefix, family)
  return list
}

const special = { ipv4: listOf(specialIpv4, 'ipv4'), ipv6: listOf(specialIpv6, 'ipv6') }
const globalIpv6 = listOf([['2000::', 3]], 'ipv6')

const familyOf = (address: string) => (isIP(address) === 4 ? 'ipv4' : 'ipv6')

/** Whether the address belongs to the internet, as it is written. */
export function isPublicAddress(address: string): boolean {
  if (isIP(address) === 0) return false
  const family = familyOf(address)
  return !special[family].check(address, family) && (family === 'ipv4' || globalIpv6.check(address, family))
}

/** Also this machine and its neighbours may have public addresses, which change with the network. */
export function isOwnNetwork(address: string): boolean {
  const family = familyOf(address)
  const own = new BlockList()
  for (const { cidr } of Object.values(networkInterfaces()).flatMap((addresses) => addresses ?? [])) {
    const [network, prefix] = cidr?.split('/') ?? []
    if (network && prefix) own.addSubnet(network, Number(prefix), familyOf(network))
  }
  return own.check(address, family)
}
