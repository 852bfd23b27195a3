import { randomUUID } from 'node:crypto'

/** Letters, digits and "_" only: ids stand in paths that the host checks. */
export const newId = (
  kind:
    | 'thr'
    | 'turn'
    | 'item'
    | 'ask'
    | 'grant'
    | 'goal'
    | 'job'
    | 'rewind'
    | 'routine'
    | 'task'
    | 'mission'
    | 'agent',
) => `${kind}_${randomUUID().replaceAll('-', '')}`

export const isId = (text: string) => /^[A-Za-z0-9_-]{1,128}$/.test(text)
