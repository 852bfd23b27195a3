/** The words of a row, with what was searched for marked in them. */
import type { Loose, PartView, SlotBuilder } from '#renderer/kit/core/types.ts'
import { highlightSegments, matchRanges } from '#renderer/kit/overlay/folding.ts'
import { slotSelects } from '#renderer/kit/popup/slotSelects.ts'
import { ignoreItemKeysBut, type ListApi } from './listParts.ts'

export interface TextSegment {
  text: string
  match: boolean
}

interface TextState {
  segments: readonly TextSegment[]
  matched: boolean
}

/** By component and row. The same state object for as long as the row looks the same. */
const known = new WeakMap<ListApi, Map<string, { text: string; query: string; state: TextState }>>()

/**
 * `state`, `attrs` and `bind` all ask here, so a row is matched once for a given text and query,
 * and their answers agree.
 */
function textState({ api, key, props }: PartView<ListApi, { text?: string }>): TextState {
  const { matchQuery, matchMode } = api.internal
  const { text = '' } = props
  const mode = matchMode?.()
  // Without a match mode the query counts as empty.
  const query = (mode && matchQuery?.()) || ''
  let rows = known.get(api)
  if (!rows) known.set(api, (rows = new Map()))
  const before = rows.get(key)
  if (before?.text === text && before.query === query) return before.state
  const ranges = matchRanges(text, query, mode)
  const matched = ranges.length > 0
  // A row that matched neither before nor now keeps its state object though the query changed:
  // going from `x` to `xy` leaves `Apple` as it is, and `write` below returns early.
  const stays = before?.text === text && !matched && !before.state.matched
  const state = stays ? before.state : { segments: highlightSegments(text, ranges), matched }
  // The new query is kept even with the old state, so the next call with it ends at the comparison
  // above.
  rows.set(key, { text, query, state })
  return state
}

const slot: SlotBuilder<Loose, ListApi> = (given) => given

export const itemTextSlot = slot({
  props: { text: 'string', write: 'boolean', id: 'string' },
  selects: slotSelects({
    ...ignoreItemKeysBut('query', 'dirty', 'multiple', 'mounted'),
    highlighted: [],
    listing: [],
  }),
  state: (_, part) => textState(part),
  attrs: (_, part) => ({ 'data-matched': textState(part).matched ? '' : null }),
  /** With `write`, the part fills its element itself. */
  bind(el, part) {
    if (!part.props.write) return undefined
    let shown: TextState | undefined
    const write = () => {
      const state = textState(part)
      if (state === shown) return
      shown = state
      // Strings become text nodes, so markup characters in a label are shown as they are, not
      // parsed.
      el.replaceChildren(...state.segments.map(({ text, match }) => (match ? marked(el.ownerDocument, text) : text)))
    }
    write()
    const stop = part.store.subscribe(write)
    // Unsubscribes first, so that no later change of the store brings marks back over the plain
    // text.
    return () => {
      stop()
      el.textContent = part.props.text ?? ''
    }
  },
})

function marked(doc: Document, text: string): HTMLElement {
  const mark = doc.createElement('mark')
  mark.textContent = text
  return mark
}
