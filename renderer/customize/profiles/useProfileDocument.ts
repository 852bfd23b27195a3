/*
 * Reads one profile's document on mount and again on demand, and saves a new text over it. Reading
 * and saving share one begin, so an answer overtaken by a later call, another id or unmounting is
 * dropped. Saving needs a document that was read before, because the client gets it along with the
 * text.
 */
import { useEffect, useMemo, useState } from 'react'
import type { AgentProfileDocument } from '#core/engine/profiles.ts'
import { latest } from '#renderer/foundation/latest.ts'
import {
  type AgentProfileRead,
  type AgentProfileSave,
  readAgentProfileDocument,
  saveAgentProfileDocument,
} from '#renderer/foundation/profiles/client.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

/** Why a document can't be read. */
export type ReadFailure = Exclude<AgentProfileRead['state'], 'ready'>

/** The document as it was last read or saved, and how that went. */
export function useProfileDocument(id: string) {
  const api = useHost(({ api }) => api)
  const begin = useMemo(latest, [])
  const [document, setDocument] = useState<AgentProfileDocument | null>(null)
  const [failure, setFailure] = useState<ReadFailure | null>(null)
  const [saved, setSaved] = useState<AgentProfileSave | null>(null)
  const [isBusy, setBusy] = useState(true)

  async function read() {
    const isLatest = begin()
    setBusy(true)
    const found = await readAgentProfileDocument(api, id)
    if (!isLatest()) return
    setBusy(false)
    // A failed read leaves document and saved alone, so text already on screen stays and a
    // conflict isn't taken for settled.
    if (found.state !== 'ready') return setFailure(found.state)
    setDocument(found.document)
    setFailure(null)
    setSaved(null)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once for each profile
  useEffect(() => {
    void read()
    return () => void begin()
  }, [api, id])

  /** Answers whether the text is kept now. */
  async function save(text: string): Promise<boolean> {
    // A second save while something is running is turned away, not queued.
    if (!document || isBusy) return false
    const isLatest = begin()
    setBusy(true)
    const result = await saveAgentProfileDocument(api, document, text)
    if (!isLatest()) return false
    setBusy(false)
    setSaved(result)
    if (result.state !== 'saved') return false
    // The next save starts from this document; after any other result the old one stays.
    setDocument(result.document)
    return true
  }

  return { document, failure, saved, isBusy, read, save, forgetSaved: () => setSaved(null) }
}
