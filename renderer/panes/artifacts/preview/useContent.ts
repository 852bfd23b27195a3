/** What an artifact holds, read from where its conversation works. */
import { useEffect, useMemo, useState } from 'react'
import { readMediaBytes } from '#renderer/content/media/readMedia.ts'
import { readKeptArtifact } from '#renderer/foundation/cloud/artifacts.ts'
import { useAccount } from '#renderer/foundation/cloud/useAccount.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import type { ArtifactItem } from '#renderer/panes/artifacts/model/artifacts.ts'
import { type FileKind, fileOf, imageOf } from '#renderer/panes/editor/kinds.ts'
import { readEditorFile, useEditorPlace } from '#renderer/panes/editor/place.ts'
import { isPdfName, PDF_PREVIEW_LIMIT } from '#renderer/panes/previews/pdf.ts'
import { readCloudFile } from '#renderer/shell/files/saving.ts'

/** Longer texts are for the editor. */
const longestText = 1024 * 1024

/**
 * These names get the larger reading limit, and their bytes stay in base64 even if they would
 * decode as text.
 */
const isHeavyName = (path: string) => isPdfName(path) || /\.(?:png|jpe?g|gif|webp|avif)$/i.test(path)

const nothing: FileKind = { kind: 'binary' }

/**
 * A file that came only in part or is too large counts as one that can't be shown. useContent then
 * gives binary in its place, so a preview never gets half a text.
 */
const canShow = (file: FileKind) =>
  !(file.kind === 'text' && file.isCut) &&
  !(file.kind === 'pdf' && file.content === 'too-large') &&
  !(file.kind === 'image' && file.isTooLarge)

/**
 * A kept artifact has no path here, so its title stands in and its ending decides the kind. Null
 * means that there is no file to read, as with a target that holds its text itself.
 */
function pathOf(target: ArtifactItem['target'], title: string): string | null {
  if ('path' in target) return target.path
  if ('picture' in target) return target.picture.path
  return 'kept' in target ? title : null
}

/** As the Engine says what is in a file: in words, if there are any. */
function contentOf(path: string, data: string) {
  // atob gives one character for each byte, so the first char code is the byte itself, from 0 to
  // 255.
  const bytes = Uint8Array.from(atob(data), (sign) => sign.charCodeAt(0))
  try {
    // With fatal, bytes that aren't UTF-8 throw instead of turning into replacement signs. A lone
    // byte 0xFF, for one, ends in the empty catch and goes on as base64.
    if (!isHeavyName(path))
      return { content: new TextDecoder('utf-8', { fatal: true }).decode(bytes), encoding: 'utf-8' as const }
  } catch {}
  return { content: data, encoding: 'base64' as const }
}

/** Null until it is read. What can't be shown, for whatever reason, is binary. `from`: the thread, if it isn't open. */
export function useContent({ target, title, editedAt }: ArtifactItem, from: string | null): FileKind | null {
  const own = useEditorPlace()
  const workspace = useHost(({ state }) => state.workspace)
  const isOpenShared = useConversationPart(({ meta }) => meta.conversationId !== null) ?? false
  // A thread given in `from` is read through the host, even while the open conversation is a
  // shared one.
  const isShared = isOpenShared && from === null
  const readShared = useConversationPart(({ commands }) => commands.readFile)
  const [read, setRead] = useState<{ path: string; file: FileKind } | null>(null)
  const api = useHost(({ api }) => api)
  // The effect below depends on this object. Built anew in each render it would start a new
  // reading after every setRead, without end.
  const place = useMemo(() => (from === null ? own : { api, workspace, readThread: from }), [from, own, api, workspace])
  const account = useAccount()
  const path = pathOf(target, title)
  const turn = useConversationPart(({ state }) => state.activeTurnId)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the agent may have changed the file again, by any command
  useEffect(() => {
    if (path === null) return
    const reading = new AbortController()
    async function readFile(path: string): Promise<FileKind | 'failed' | null> {
      // The order matters: kept data and pictures have sources of their own and must be dealt with
      // before the shared and workspace readings. Without an account, or without something kept,
      // the answer is 'failed'.
      if ('kept' in target) {
        const data = target.kept && account && (await readKeptArtifact(api, target.kept, account))
        return typeof data === 'string' ? fileOf(path, { path, ...contentOf(path, data), truncated: false }) : 'failed'
      }
      if ('picture' in target) {
        const found = await readMediaBytes(api, target.thread, target.turn, target.picture, reading.signal)
        // Takes the data out of a data URL: 'data:image/png;base64,AAAA' leaves 'AAAA'.
        return found.kind === 'image' ? imageOf(found.src.slice(found.src.indexOf(',') + 1), false) : nothing
      }
      if (isShared) {
        const file = readShared ? await readCloudFile(readShared, path) : 'failed'
        return typeof file === 'string' ? nothing : fileOf(path, { ...file, truncated: false })
      }
      // Null is not a failure. It leaves the state as it is, and the effect runs again when there
      // is a place.
      if (!place) return null
      const limit = isHeavyName(path) ? PDF_PREVIEW_LIMIT : longestText
      const answer = await readEditorFile(place, path, limit, 'path' in target ? target.madeIn : null)
      if (answer === 'failed') return answer
      // An answer for another path than the one asked for isn't taken as this file.
      return answer === 'missing' || answer.path !== path ? nothing : fileOf(path, answer)
    }
    void readFile(path)
      .catch(() => 'failed' as const)
      .then((file) => {
        // The effect has been cleaned up meanwhile: a late answer must not overwrite that of a
        // newer reading.
        if (reading.signal.aborted || !file) return
        // What is there stays when nobody can say now what it has become.
        if (file === 'failed') setRead((before) => (before?.path === path ? before : { path, file: nothing }))
        else setRead({ path, file: canShow(file) ? file : nothing })
      })
    return () => reading.abort()
  }, [api, place, isShared, readShared, path, editedAt, turn, account])

  if ('text' in target) return { kind: 'text', text: target.text, isCut: false }
  if (path === null) return nothing
  // State may still hold the file of the path before. Until the new one is read the answer is
  // null, and not the wrong file.
  return read?.path === path ? read.file : null
}
