/**
 * How an Engine knows that the browser tools it is offered are those of its folder's host: it was started with a public
 * key, and each offer is signed with the private one.
 */
import {
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  randomBytes,
  sign,
  timingSafeEqual,
} from 'node:crypto'
import type { BrowserIdentity, BrowserRegistration } from '#main/engine/needs.ts'
import type { Redaction } from '#main/secrets/redaction.ts'

export type Registrations = ReturnType<typeof createRegistrations>

const isEd25519 = (key: KeyObject) => key.asymmetricKeyType === 'ed25519'

function readKey(saved: string): KeyObject | null {
  try {
    const key = createPrivateKey({ key: Buffer.from(saved, 'base64url'), format: 'der', type: 'pkcs8' })
    return isEd25519(key) ? key : null
  } catch {
    return null
  }
}

/**
 * The 32 bytes at the end of its usual form. As JWK it would be written there already, but Node 20 can stand still for ever
 * when it writes a private key so while garbage collection takes what has made it.
 */
const publicKeyOf = (key: KeyObject) =>
  createPublicKey(key).export({ format: 'der', type: 'spki' }).subarray(-32).toString('base64url')

export function createRegistrations({ registerSecret }: Pick<Redaction, 'registerSecret'>) {
  const identities = new Map<string, BrowserIdentity>()
  const keys = new Map<string, KeyObject>()
  const made = new Map<string, BrowserRegistration>()
  /** By path. None is ever removed: an Engine may still use an earlier one of this run. */
  const doors = new Map<string, { folder: string; bearer: Buffer }>()
  const secret = () => randomBytes(32).toString('base64url')

  return {
    loadBrowserIdentity(key: string, saved: string | null): BrowserIdentity {
      const known = identities.get(key)
      if (known) return known
      const privateKey = (saved && readKey(saved)) || generateKeyPairSync('ed25519').privateKey
      const identity = {
        saved: privateKey.export({ format: 'der', type: 'pkcs8' }).toString('base64url'),
        publicKey: publicKeyOf(privateKey),
      }
      registerSecret(identity.saved)
      identities.set(key, identity)
      keys.set(identity.publicKey, privateKey)
      return identity
    },

    makeBrowserRegistration(folder: string, base: string, { publicKey }: BrowserIdentity): BrowserRegistration {
      const name = JSON.stringify([publicKey, folder, base])
      const known = made.get(name)
      if (known) return known
      const path = `/mcp/${secret()}`
      const bearer = secret()
      const url = base + path
      const signed = Buffer.from(['pqozyyr-htpqdmz-e0', folder, url, bearer].join('\0'))
      const signature = sign(null, signed, keys.get(publicKey)!).toString('base64url')
      registerSecret(bearer)
      registerSecret(signature)
      doors.set(path, { folder, bearer: Buffer.from(bearer) })
      const registration = { url, bearer, signature }
      made.set(name, registration)
      return registration
    },

    /** For which folder somebody may use the tools; null when they may not. */
    findRegisteredBrowserTools(path: string, bearer: string): string | null {
      const door = doors.get(path)
      const given = Buffer.from(bearer)
      return door && given.length === door.bearer.length && timingSafeEqual(given, door.bearer) ? door.folder : null
    },
  }
}
