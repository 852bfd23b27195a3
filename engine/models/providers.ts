/** Everybody who could think: those whom everybody can have, and those whom the person's settings file names. */
import { connect } from 'node:net'
import type { FileSettings } from '#engine/settings/file.ts'
import { type KnownProvider, knownProviders } from './known.ts'
import type { Format } from './route.ts'

export interface ProviderEntry {
  readonly id: string
  readonly name: string
  readonly format: Format
  readonly address: string
  /** It wants no key, because it is the person's own. */
  readonly own: boolean
  readonly known: KnownProvider | undefined
}

export function providersIn({ providers }: FileSettings): ProviderEntry[] {
  const ids = new Set([...knownProviders.map(({ id }) => id), ...providers.keys()])
  return [...ids].flatMap((id) => {
    const known = knownProviders.find((one) => one.id === id)
    const named = providers.get(id)
    const address = named?.address ?? known?.address
    if (!address) return []
    const wantsKey = named?.needsKey ?? (known ? !known.own : false)
    return {
      id,
      name: named?.name ?? known?.name ?? id,
      format: named?.format ?? known?.format ?? 'chat',
      address,
      own: !wantsKey,
      // What is known of a provider holds at its own address; what was published about its models, everywhere.
      known: known && (address === known.address ? known : { ...known, keyCheck: undefined }),
    } as ProviderEntry
  })
}

/** It runs on this very computer, so asking whether it is there costs next to nothing. */
export const isHere = ({ address }: Pick<ProviderEntry, 'address'>) =>
  /^(127(\.\d+){3}|\[::1\]|localhost)$/.test(new URL(address).hostname)

/** Whether anybody takes calls there. Much less work than asking something. */
export const isListening = ({ address }: Pick<ProviderEntry, 'address'>) =>
  new Promise<boolean>((done) => {
    const { hostname, port, protocol } = new URL(address)
    const usual = protocol === 'https:' ? 443 : 80
    const socket = connect(Number(port) || usual, hostname.replace(/^\[|\]$/g, ''))
    const end = (there: boolean) => {
      socket.destroy()
      done(there)
    }
    socket.on('connect', () => end(true)).on('error', () => end(false))
  })
