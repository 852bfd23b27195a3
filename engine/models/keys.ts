/** The keys of model providers, kept for good or until this Engine ends. */
import type { Box } from '#engine/account/box.ts'
import { createSealedFiles } from '#engine/account/sealedFiles.ts'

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

export function createKeys({ folder, box }: { folder: string; box: Box }): Keys {
  const session = new Map<string, { address: string; key: string }>()
  const files = createSealedFiles(folder)

  const held = ({ id, address }: KeyOwner) => {
    const kept = session.get(id)
    return kept?.address === address ? kept.key : null
  }
  function forget({ id }: Pick<KeyOwner, 'id'>) {
    session.delete(id)
    files.remove(id)
  }

  return {
    scope: (owner) =>
      held(owner) !== null ? 'session' : files.read(owner.id, owner.address) !== null ? 'durable' : null,
    async read(owner) {
      const kept = held(owner)
      if (kept !== null) return kept
      const text = files.read(owner.id, owner.address)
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
        files.write(id, address, text)
        session.delete(id)
      }
    },
    forget,
  }
}
