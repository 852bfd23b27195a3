/** Lets each row of a long list draw itself anew only when something about itself has changed. */
import { deriveStateFromState } from '#renderer/kit/core/state/derivations.ts'
import { sameValue } from '#renderer/kit/core/state/equality.ts'
import type { Loose, PrimitiveContext } from '#renderer/kit/core/types.ts'
import type { ChangeDetector } from '#renderer/kit/popup/slotSelects.ts'
import type { CollectionEngine } from './engine.ts'
import type { Listing } from './rows.ts'

interface ListingState {
  listing: Listing
}

interface ListingOptions {
  /** What the component has to say about a row, as a few letters. */
  entry?(key: string, value: Loose): string
  /** What those letters depend on. */
  inputs?(): readonly unknown[]
}

function isSameListing(a: Listing, b: Listing): boolean {
  if (a.size !== b.size) return false
  for (const [key, code] of a) if (b.get(key) !== code) return false
  return true
}

/** Keeps the state's `listing` current: a code for each row. It stays the same object while no code differs. */
export function deriveListing<S extends ListingState>(
  ctx: Pick<PrimitiveContext<never, S>, 'store'>,
  engine: CollectionEngine,
  { entry, inputs = () => [] }: ListingOptions = {},
): void {
  let last: { inputs: readonly unknown[]; listing: Listing } | undefined
  deriveStateFromState(
    ctx,
    ['listing'],
    ({ listing }) => {
      const now = [...engine.listingInputs(), ...inputs()]
      if (!last || !sameValue(last.inputs, now)) {
        const made = engine.listing(entry)
        last = { inputs: now, listing: isSameListing(made, listing) ? listing : made }
      }
      return last.listing === listing ? undefined : ({ listing: last.listing } as Partial<S>)
    },
    { live: false },
  )
}

/** Having no code and having an empty one are the same. */
export const diffListings: ChangeDetector = (before: Listing, after: Listing, report) => {
  for (const [key, code] of after) if ((before.get(key) ?? '') !== code) report(key)
  for (const [key, code] of before) if (code && !after.has(key)) report(key)
}
