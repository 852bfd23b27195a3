import type { EngineView } from '#core/records/hostState.ts'

type Identity = Pick<EngineView, 'source' | 'commit'>

let last: Identity = { source: null, commit: null }

/** Which Engine the window has. One that is only starting doesn't say so yet: until then it counts as the one before. */
export function engineIdentity({ source, commit }: Identity): Identity {
  last = { source: source ?? last.source, commit: commit ?? last.commit }
  return last
}
