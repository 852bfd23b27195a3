import type { TranscriptCell } from './model.ts'

/** What each kind of cell is to whoever reads along. */
interface Traits {
  /** Somebody's own words, between which the arrow keys go. */
  said?: true
  /** The first of a day stands below a line that names it. */
  dated?: true
  /** It counts as news to who reads further up. */
  news?: true
}

export const TRAITS: Record<TranscriptCell['kind'], Traits> = {
  person: { said: true, dated: true, news: true },
  reply: { said: true, dated: true, news: true },
  agent_message: { said: true, dated: true, news: true },
  notice: { dated: true },
  approval: { news: true },
  question: { news: true },
  thinking: {},
  tools: {},
  work: {},
  dispatch: {},
  retry: {},
  provider: {},
  agents_left: {},
  stopped: {},
  day: {},
}
