/** For tests: the settings, or rows of them, with an Engine whose settings can be changed. */
import '#core/look/index.css'
import type { ReactNode } from 'react'
import { page } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { SettingsSchemaRow } from '#core/engine/settings.ts'
import type { HostState } from '#core/records/hostState.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { writeHash } from '#renderer/foundation/routes/hash.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { createWorld, type World } from '#renderer/foundation/state/testing/world.ts'
import { SettingsModal } from '#renderer/settings/modal/SettingsModal.tsx'
import { SettingsContext } from '#renderer/settings/window/context.ts'
import { useEngineData } from '#renderer/settings/window/engineData.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'

type Schema = (Partial<SettingsSchemaRow> & { key: string })[]

/**
 * Builds a world whose Engine lives in memory: a write changes `engine.schema`, and the next read
 * of the schema returns the changed rows. The test's own `answer` is asked first, and a line that
 * neither knows gives undefined.
 */
function createEngine(schema: Schema, answer?: World['answer']) {
  const world = createWorld()
  // The row is spread last, so whatever a test states wins over these defaults. A row of only a
  // key and the default '5' starts as editable, not persisted and with the value '5'.
  const engine = {
    schema: schema.map((row) => ({ editable: true, persisted: false, value: row.default ?? null, ...row })),
    /** What was asked for, as "key=value". */
    written: [] as string[],
    refuses: false,
  }
  world.answer = (line, request) => {
    const own = answer?.(line, request)
    if (own) return own
    const { body } = request
    if (line === 'GET /v1/settings/schema') return ok({ settings: engine.schema })
    if (line !== 'POST /v1/config') return undefined
    // A body without `value` counts as null, which means going back to the default.
    const { key, value = null, reset_if_value: old } = body as Record<string, string>
    // Noted before the refusal below, so refused writes are listed too. A plain write of 'dark' to
    // `theme` becomes "theme=dark", one without a value "theme=null", and one with
    // `reset_if_value` 'dark' becomes "theme≠dark".
    engine.written.push(old === undefined ? `${key}=${value}` : `${key}≠${old}`)
    if (engine.refuses) return ok({ persisted: false, requires_reload: false, message: 'Read only.' })
    // With the default 'auto', writing 'dark' leaves the value 'dark' and persisted true; writing
    // null leaves 'auto' and persisted false. The array is replaced, so read it through `engine`
    // each time instead of keeping the old one.
    engine.schema = engine.schema.map((row) =>
      row.key === key ? { ...row, value: value ?? row.default ?? null, persisted: value !== null } : row,
    )
    return ok({ persisted: true, requires_reload: false })
  }
  return { world, engine }
}

interface Options {
  /** After "#/settings". */
  at?: string
  schema?: Schema
  state?: HostState
  host?: Partial<HostApi>
  /** Comes before the Engine's own answers. */
  answer?: World['answer']
}

export function openSettingsWindow({ at = '', schema = [], state, host, answer }: Options = {}) {
  const { world, engine } = createEngine(schema, answer)
  // Written before anything is rendered, so that the first render already finds this place in the
  // hash.
  writeHash(`#/settings${at}`)
  // Opened empty at first, because `close` needs the window and the modal needs `close`.
  const window = showInWindow(null, { world, state, host })
  let isClosed = false
  function close() {
    isClosed = true
    window.show(null)
  }
  window.show(<SettingsModal onClose={close} />)
  // `isClosed` is handed out as a function, since a plain value would stay at the false of this
  // moment.
  return { ...window, engine, search: page.getByRole('textbox', { name: 'Find a setting' }), isClosed: () => isClosed }
}

/** Rows without the page that they are on: all of them are visible. */
export function showRows(rows: ReactNode, schema: Schema) {
  const { world, engine } = createEngine(schema)
  showInWindow(<Rows>{rows}</Rows>, { world })
  return engine
}

/**
 * Stands in for the settings window around single rows: the Engine's data comes through the usual
 * hook, but every id counts as visible, no search is on and `go` does nothing.
 */
function Rows({ children }: { children: ReactNode }) {
  const { state: host, api } = useHost()
  const engine = useEngineData(api, host.engine, host.workspace)
  const page = { visible: () => true, matches: null, targetRow: null, activeProjectKey: null, go() {} }
  return <SettingsContext value={{ ...engine, ...page, api, host }}>{children}</SettingsContext>
}

/** The rows that show, by their ids. */
export const shownRows = (): string[] =>
  [...document.querySelectorAll<HTMLElement>('[data-setting]')].map(({ dataset }) => dataset.setting!)
