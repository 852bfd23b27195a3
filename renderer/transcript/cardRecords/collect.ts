/** The card of one call, and all the cards of a conversation, each once. */
import type { TranscriptEntry } from '#renderer/foundation/thread/types.ts'
import {
  artifactTitleOf,
  type Fields,
  firstWritten,
  isMarkdownName,
  markdownCard,
  type VuzezCardRecord,
  vuzezCardKey,
} from './cards.ts'
import { type CardSource, inferVuzezCard, objectOf } from './infer.ts'
import { parseVuzezCardPayload } from './payload.ts'

/** Asked for all rows with every word of a reply. An item that changes is a new object, so each is read once. */
const known = new WeakMap<CardSource, VuzezCardRecord | null>()

/**
 * What a tool asked for outright wins over what is inferred: first the card in the metadata, then
 * a detail that holds a payload, then inferVuzezCard. An item without a card is remembered as
 * null, so the test is against undefined; a plain truth test would infer it again at each call.
 */
export function vuzezCardOf(item: CardSource): VuzezCardRecord | null {
  let card = known.get(item)
  if (card === undefined) {
    card = askedFor(item.metadata?.vuzez_card) ?? askedFor(item.detail) ?? inferVuzezCard(item)
    known.set(item, card)
  }
  return card
}

/**
 * Null means that the candidate is no object or that its kind is not known, and vuzezCardOf then
 * tries the next source.
 */
function askedFor(candidate: unknown): VuzezCardRecord | null {
  const payload = objectOf(candidate)
  return payload && parseVuzezCardPayload(payload)
}

export interface CardSources {
  items?: readonly CardSource[]
  transcript?: readonly TranscriptEntry[]
  turnArtifacts?: readonly Fields[]
  /** Leaves out what a tool row shows already. */
  onlyUnrendered?: boolean
}

export function collectVuzezCards(given: readonly CardSource[] | CardSources): VuzezCardRecord[] {
  // Array.isArray does not rule out a readonly array in the other branch, hence the cast.
  const sources: CardSources = Array.isArray(given) ? { items: given } : (given as CardSources)
  const { items = [], transcript = [], turnArtifacts = [], onlyUnrendered = false } = sources
  const seen = new Set<string>()
  const cards: VuzezCardRecord[] = []

  // The key is noted before onlyUnrendered is looked at. An artifact with the same key as a card
  // in a tool row is therefore left out as well, though the row's card was not added.
  function take(card: VuzezCardRecord | null, hasRow = false) {
    if (!card || seen.has(vuzezCardKey(card))) return
    seen.add(vuzezCardKey(card))
    if (!(hasRow && onlyUnrendered)) cards.push(card)
  }

  for (const item of items) take(vuzezCardOf(item), true)
  for (const row of transcript) {
    if (row.kind === 'tool') take(vuzezCardOf(row.item), true)
    // An error notice is put into the shape of a failed item so that the same inference reads it.
    // It passes no hasRow, so its card stays under onlyUnrendered.
    if (row.kind === 'notice' && row.tone === 'error') {
      take(vuzezCardOf({ kind: 'error', status: 'failed', summary: row.text, detail: row.text }))
    }
  }
  for (const artifact of turnArtifacts) take(artifactCard(artifact))
  return cards
}

/**
 * One sign of Markdown is enough, be it path, name or type, but without text there is no card.
 */
function artifactCard(artifact: Fields): VuzezCardRecord | null {
  const path = firstWritten(artifact.path)
  const name = firstWritten(artifact.title, artifact.name)
  const type = firstWritten(artifact.mime_type, artifact.mimeType, artifact.mime)
  const text = firstWritten(artifact.markdown, artifact.content)
  const isMarkdown = isMarkdownName(path) || isMarkdownName(name) || type === 'text/markdown'
  return isMarkdown && text ? markdownCard(artifactTitleOf(text, path || name), path, text) : null
}
