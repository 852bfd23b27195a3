/** Lets each row of a long list draw itself anew only when something about itself has changed. */
import { deriveStateFromState } from '#renderer/kit/core/state/derivations.ts'
import { sameValue } from '#renderer/kit/core/state/equality.ts'
import type { Loose, PrimitiveContext } from '#renderer/kit/core/types.ts'
import type { CollectionEngine, Listing } from './engine.ts'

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
  const keys = Object.keys(a)
  return keys.length === Object.keys(b).length && keys.every((key) => a[key] === b[key])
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
