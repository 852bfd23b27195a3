import type { ThreadRecord, ThreadSummary } from '#engine/records.ts'
import type { Settings } from '#engine/settings/settings.ts'
import { newId } from './ids.ts'

/** What conversations begin with, unless whoever makes one says otherwise. */
export function usualFor(settings: Pick<Settings, 'value'>) {
  const effort = settings.value('reasoning_effort')
  return {
    permission_posture: settings.value('permission_posture'),
    mode: settings.value('default_mode'),
    ...(effort !== 'auto' && { reasoning_effort: effort }),
  }
}

/** A conversation in which nothing has been said yet. */
export const newThread = (given: Partial<ThreadRecord>, at: string): ThreadSummary => ({
  ...{ id: newId('thr'), permission_posture: 'ask', auto_approve: false, origin: { kind: 'user' } },
  ...given,
  environment: { id: 'local', provider_kind: 'local' },
  archived: false,
  pending_attention_count: 0,
  unread: false,
  dirty: false,
  created_at: at,
  updated_at: at,
})
