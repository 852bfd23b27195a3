/**
 * The keys of model providers. Each lies sealed in a file of its own that is read whenever it counts, so all Engines have
 * it at once. It is bound to the address that it was saved for: whoever changes the address gets no key.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { z } from '#core/schema.ts'
import type { Box } from '#engine/account/box.ts'
import { writeWhole } from '#engine/store/whole.ts'

/** Whom a key is for. */
export interface KeyOwner {
  readonly id: string
  readonly address: string
}

export interface Keys {
  /** For good, or until this Engine ends; null when there is none. */
  scope(owner: KeyOwner): 'durable' | 'session' | null
  /** Null when there is none, or the keyring doesn't open it. */
  read(owner: KeyOwner): Promise<string | null>
  /** Rejects when a key can't be kept for good. */
  keep(owner: KeyOwner, key: string, scope: 'durable' | 'session'): Promise<void>
  forget(owner: Pick<KeyOwner, 'id'>): void
}

const Kept = z.object({ address: z.string(), key: z.string() })

export function createKeys({ folder, box }: { folder: string; box: Box }): Keys {
  const session = new Map<string, z.infer<typeof Kept>>()
  // Names may differ in their capitals alone, which not every disk tells apart.
  const fileOf = (id: string) => join(folder, `${Buffer.from(id).toString('hex')}.json`)

  function sealed({ id, address }: KeyOwner): string | null {
    try {
      const kept = Kept.parse(JSON.parse(readFileSync(fileOf(id), 'utf8')))
      return kept.address === address ? kept.key : null
    } catch {
      return null
    }
  }
  const held = ({ id, address }: KeyOwner) => {
    const kept = session.get(id)
    return kept?.address === address ? kept.key : null
  }
  function forget({ id }: Pick<KeyOwner, 'id'>) {
    session.delete(id)
    rmSync(fileOf(id), { force: true })
  }

  return {
    scope: (owner) => (held(owner) !== null ? 'session' : sealed(owner) !== null ? 'durable' : null),
    async read(owner) {
      const kept = held(owner)
      if (kept !== null) return kept
      const text = sealed(owner)
      return text === null ? null : box.open(text)
    },
    async keep(owner, key, scope) {
      const { id, address } = owner
      const text = scope === 'durable' ? await box.seal(key, true) : null
      if (text === null) {
        // An older one that still lies there would be used again once this Engine has ended.
        forget(owner)
        session.set(id, { address, key })
      } else {
        writeWhole(fileOf(id), JSON.stringify({ address, key: text }))
        session.delete(id)
      }
    },
    forget,
  }
}
