/** The files of the folders that somebody searches. */
import { everyFile, type Listing } from './every.ts'
import type { Git } from './git.ts'
import type { Inside } from './paths.ts'

/** A list that is older is renewed, and one that nobody has asked for so long is let go. */
const freshMs = 1500
const keptMs = 10 * 60_000

interface Known {
  listing: Listing | null
  renewing: Promise<Listing> | null
  renewedAt: number
  askedAt: number
}

/**
 * Whoever searches gets the list that there is, and has it renewed meanwhile: while somebody types, each letter asks again,
 * and the next one knows what is new. Only the first has to wait.
 */
export function createListings(git: Pick<Git, 'files'>, clock = () => performance.now()) {
  const folders = new Map<string, Known>()

  function renew(known: Known, inside: Inside): Promise<Listing> {
    known.renewing ??= everyFile(inside, git)
      .then((listing) => {
        known.renewedAt = clock()
        return (known.listing = listing)
      })
      .finally(() => {
        known.renewing = null
      })
    return known.renewing
  }

  async function of(inside: Inside): Promise<Listing> {
    const now = clock()
    for (const [root, { askedAt }] of folders) if (now - askedAt > keptMs) folders.delete(root)
    const known = folders.get(inside.root) ?? { listing: null, renewing: null, renewedAt: 0, askedAt: now }
    folders.set(inside.root, known)
    known.askedAt = now
    if (!known.listing) return renew(known, inside)
    // The next one who asks tries again.
    if (now - known.renewedAt > freshMs) renew(known, inside).catch(() => {})
    return known.listing
  }

  return {
    of,
    /** For who has found nothing, and may ask no more: the file can be newer than the list. */
    async renewed(inside: Inside): Promise<Listing> {
      const listing = await of(inside)
      return (await folders.get(inside.root)?.renewing?.catch(() => null)) ?? listing
    },
    /** A file lies there for sure. It is found at once, and nobody has to wait for another list. */
    add(root: string, path: string) {
      const known = folders.get(root)
      if (!known || known.listing?.paths.includes(path)) return
      // The list that is on its way may lack it.
      if (!known.listing) return void folders.delete(root)
      const listing = { ...known.listing, paths: [...known.listing.paths, path] }
      folders.set(root, { ...known, listing, renewing: null, renewedAt: Number.NEGATIVE_INFINITY })
    },
  }
}
