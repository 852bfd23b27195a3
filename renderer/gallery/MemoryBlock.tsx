/** The Vuzez's memory, as an Engine with a few facts tells it. Whatever one does there, the facts stay as they are. */
import type { ReactNode } from 'react'
import { createStore } from 'zustand/vanilla'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { AppContext, HostContext, type HostView } from '#renderer/foundation/state/contexts.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { MemoryView } from '#renderer/vuzez/memory/MemoryView.tsx'

/**
 * Months count from 0, so 11 is December, and the division turns milliseconds into seconds:
 * december(27) is 1798329600, midnight UTC.
 */
const december = (day: number) => Date.UTC(2026, 11, day) / 1000

/**
 * The last argument can't be left out, but {} will do: an active fact by the agent, without a
 * folder or a predecessor. Empty strings stand for "none" and become a null workspace and an empty
 * parent_ids.
 */
const fact = (
  id: string,
  body: string,
  day: number,
  { status = 'active', by = 'agent', folder = '', before = '' },
) => ({
  memory: {
    ...{ id, status, revision: 1, updated_at: december(day) },
    draft: {
      scope: { workspace: folder || null },
      evidence: [{ kind: by }],
      parent_ids: before ? [before] : [],
      body,
    },
  },
})

/**
 * The fact 'moved' gets parent_ids ['lives'], so the entry with that id has to stay in the list.
 */
const entries = [
  fact('moved', 'Works from Lisbon since December, so meetings end at 16:00.', 27, {
    status: 'candidate',
    before: 'lives',
  }),
  fact('lives', 'Works from Gothenburg. Meetings end at 17:00.', 2, {}),
  fact('tests', 'Wants to see a failing test before a fix.', 22, { by: 'user' }),
  fact('size', 'Prefers pull requests below 300 changed lines.', 12, {}),
  fact('server', 'The staging server restarts at 03:00, so long uploads break there.', 27, {
    ...{ status: 'candidate', folder: '/tidepool' },
  }),
  fact('notes', 'Release notes live in docs/changes, one file for each version.', 18, { folder: '/tidepool' }),
]

/**
 * Only the lens path with a query gets the facts. Other requests succeed with an empty body and
 * change nothing.
 */
const answer = async ({ path }: RequestEnvelope): Promise<RequestResult> => ({
  status: 200,
  body: path.startsWith('/v1/memory/lens?') ? { entries } : {},
})

/**
 * The cast silences the compiler: whatever else MemoryView comes to read from the host has to be
 * added here by hand, or it is undefined.
 */
const host = createStore(
  () => ({ api: { request: answer }, state: { engine: { state: 'ready' }, account: {} } }) as unknown as HostView,
)
const app = createStore(() => ({ vuzez: { name: 'Vuzez' } }) as AppState)

export const MemoryBlock = (): ReactNode => (
  <HostContext value={host}>
    <AppContext value={app}>
      <MemoryView />
    </AppContext>
  </HostContext>
)
