import type { Box } from '#engine/account/box.ts'
import type { PersonFile } from './personServers.ts'
import type { SignIns } from './signIns.ts'
import { type KeptTarget, keepTarget, openTarget, showsKey } from './target.ts'

interface Kept {
  file: PersonFile
  signIns: SignIns
  box: Box
}

/**
 * Seals the keys that earlier versions have left in what is kept of a connector. Rejects when there is no keyring: then they
 * stay as they are until the next start, as they do when somebody else changes a connector meanwhile.
 */
export async function hideKeys({ file, signIns, box }: Kept): Promise<void> {
  const { revision, servers } = file.read()
  const hidden = new Map<string, KeptTarget>()
  for (const [name, kept] of servers) {
    if (showsKey(kept)) hidden.set(name, await keepTarget(await openTarget(kept, box), box))
  }
  if (hidden.size === 0) return
  await file.change(revision, (now) => {
    for (const [name, target] of hidden) {
      const kept = now.get(name)!
      // First the sign-in: if this is cut off before the connector follows, the next start goes on from here.
      if (kept.url && target.url) signIns.move(name, kept.url, target.url)
      now.set(name, { ...kept, ...target })
    }
    return null
  })
}
