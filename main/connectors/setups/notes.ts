/** What a person should know of a connector before they take it over. */
import type { SetupNote } from '#core/records/connectors.ts'

const weights = {
  invalid_name: 'blocks',
  own_server: 'blocks',
  app_extension: 'blocks',
  no_target: 'blocks',
  unknown_shape: 'blocks',
  prompted_value: 'blocks',
  invalid_target: 'blocks',
  working_directory: 'blocks',
  fixed_header: 'blocks',
  env_file: 'blocks',
  command_missing: 'demands',
  token_needed: 'demands',
  sign_in: 'demands',
  renamed: 'tells',
  off_at_source: 'tells',
  tools_filter: 'tells',
  env_reference: 'tells',
  env_copied: 'tells',
  approvals_not_carried: 'tells',
  timeouts: 'tells',
} as const

export type NoteCode = keyof typeof weights
/** Whether it keeps the connector from being taken over, leaves the person something to do, or only tells. */
type Weight = (typeof weights)[NoteCode]

export type Notes = ReturnType<typeof createNotes>

/** Each code once, with all that was said about it. */
export function createNotes(first: readonly NoteCode[] = []) {
  const all = new Map<NoteCode, Set<string>>()
  const add = (code: NoteCode, ...detail: string[]) =>
    void all.set(code, new Set([...(all.get(code) ?? []), ...detail]))
  for (const code of first) add(code)
  return {
    add,
    /** In place of what was said before. */
    set: (code: NoteCode, ...detail: string[]) => void all.set(code, new Set(detail)),
    has: (weight: Weight) => [...all.keys()].some((code) => weights[code] === weight),
    list: (): SetupNote[] => [...all].map(([code, detail]) => ({ code, detail: [...detail] })),
  }
}
