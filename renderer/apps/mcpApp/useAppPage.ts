/*
 * Reads the resource of an app and keeps the outcome as a page, either the wrapped document or the
 * words of the problem. Another host, scope, server, uri or workspace empties the page and reads
 * anew, and an answer to an earlier reading is dropped. A reload does the same by raising tries,
 * while fail puts a problem in the page's place without reading.
 */
import { useCallback, useEffect, useState } from 'react'
import { isRecord } from '#core/records/open.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { mcpAppScopeKey, type WorkPaneAppFrame } from '#renderer/shell/stores/workPane.ts'
import { wrapMcpAppDocument } from './document.ts'
import { readMcpAppResource } from './resources.ts'

/** What there is to show: the document of an app, or why there is none. */
export interface AppPage {
  /** Another one for each reading. */
  id: number
  document?: string
  problem?: string
  /** It draws its own edges. */
  isPlain?: boolean
}

/**
 * Counted for the whole module, so that two pages shown at once never share an id.
 */
let lastId = 0

/** Null while the page is being read. */
export function useAppPage({ server, resourceUri: uri }: WorkPaneAppFrame['binding']) {
  const api = useHost(({ api }) => api)
  const workspace = useHost(({ state }) => state.workspace)
  const scopeKey = useHost(({ state }) => mcpAppScopeKey(state))
  const [page, setPage] = useState<AppPage | null>(null)
  const [tries, setTries] = useState(0)

  useEffect(() => {
    let isOver = false
    setPage(null)
    void readMcpAppResource(api, { scopeKey, server, uri, workspace }, tries > 0).then((answer) => {
      if (isOver) return
      if (!answer.ok) return setPage({ id: ++lastId, problem: answer.message })
      const { text, _meta } = answer.resource
      setPage({ id: ++lastId, document: wrapMcpAppDocument(text), isPlain: !mcpAppPrefersBorder(_meta) })
    })
    return () => {
      isOver = true
    }
  }, [api, scopeKey, server, uri, workspace, tries])

  const reload = useCallback(() => setTries((before) => before + 1), [])
  const fail = useCallback(() => setPage({ id: ++lastId, problem: translate('common.load_failed') }), [])
  return { page, reload, fail }
}

/**
 * Only an explicit false makes a page plain; missing or malformed meta keeps the border.
 */
const mcpAppPrefersBorder = (meta: unknown) => !(isRecord(meta) && isRecord(meta.ui) && meta.ui.prefersBorder === false)
