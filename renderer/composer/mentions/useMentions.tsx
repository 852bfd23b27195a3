/** The menu that opens while a word begins with "@": files and folders, and in a shared conversation its people. */
import { type ReactNode, useState } from 'react'
import { type FieldKey, hasModifier } from '#renderer/composer/box/fieldKeys.ts'
import styles from '#renderer/composer/box/menu.module.css'
import { type FieldMenuNeeds, type MenuRow, useFieldMenu } from '#renderer/composer/box/useFieldMenu.tsx'
import { useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { FileIcon, FolderIcon } from '#renderer/kit/icons/icons.ts'
import {
  leavingQuotes,
  MENTION_LIMIT,
  type Mention,
  mentionParticipants,
  mentionQueryAt,
  mentionText,
} from './mentions.ts'
import { useMentionFiles } from './useMentionFiles.ts'

export interface Mentions {
  /** True: the menu has used the key. */
  onKeyDown(event: FieldKey): boolean
  popup: ReactNode
  /** The caret has moved. */
  syncCaret(): void
}

/**
 * Each render derives the menu anew from the draft and the caret: mentionQueryAt finds the word,
 * its query yields people and files, and a chosen row is written back over that word through
 * setDraft.
 */
export function useMentions({ draft, setDraft, field, disabled }: FieldMenuNeeds): Mentions {
  // Null while there is no caret to follow, which keeps the menu closed. Otherwise it changes
  // through syncCaret, or through the edits made here, which know where the caret will land.
  const [caret, setCaret] = useState<number | null>(null)
  // Closing holds for one "@" in one exact draft. The next edit clears it during rendering, so
  // typing on opens the menu again.
  const [dismissed, setDismissed] = useState<{ start: number; draft: string } | null>(null)
  if (dismissed && dismissed.draft !== draft) setDismissed(null)
  const at = disabled || caret === null ? null : mentionQueryAt(draft, caret)
  // A dismissed menu makes only the query null. `at` stays, so a key can still lead out of the
  // quotes of a chosen folder.
  const query = at && at.start !== dismissed?.start ? at.query : null

  const vuzezName = useVuzezStatus(({ name }) => name)
  const people = useConversationPart(({ meta, view }) => (query !== null && meta.conversationId ? view.people : null))
  const participants = people && query !== null ? mentionParticipants(people, vuzezName, query) : []
  const files = useMentionFiles(query)
  // People come first and share the limit with the files: 3 participants leave room for 17 files
  // at most.
  const rows: Mention[] = [...participants, ...files].slice(0, MENTION_LIMIT)

  const dismiss = () => setDismissed(at && { start: at.start, draft })
  const menu = useFieldMenu({ kind: 'mention', field, query, count: rows.length, dismiss })

  function insert(mention: Mention) {
    if (!at) return
    const [before, after] = mentionText(mention)
    const written = draft.slice(0, at.start) + before
    setDraft(written + after + draft.slice(at.end), written.length)
    setCaret(written.length)
  }

  function leaveQuotes({ key, altKey, ctrlKey, metaKey, currentTarget }: FieldKey): boolean {
    const { selectionStart, selectionEnd } = currentTarget
    // The field's own selection must be empty and agree with the remembered caret, or the edit
    // would land in the wrong place.
    if (!at || selectionStart !== caret || selectionEnd !== caret || altKey || ctrlKey || metaKey) return false
    const added = leavingQuotes(at, caret, key, draft[caret])
    if (added === null) return false
    // The draft @"src/" with the caret at 6 ends its mention at 7. A space is added there, behind
    // the quote, and the caret moves to 8.
    setDraft(draft.slice(0, at.end) + added + draft.slice(at.end), at.end + added.length)
    setCaret(at.end + added.length)
    return true
  }

  // The order matters: a key that leaves the quotes is taken before the menu sees it, then Enter
  // or Tab picks the active row, and what remains, also when no row is active, goes to the menu's
  // own keys.
  function onKeyDown(event: FieldKey) {
    if (leaveQuotes(event)) return true
    const row = rows[menu.active]
    const picks = (event.key === 'Enter' && !hasModifier(event)) || (event.key === 'Tab' && !event.shiftKey)
    if (!row || !picks) return menu.takeKey(event)
    insert(row)
    return true
  }

  /** A draft without an "@" has no caret to follow, and so draws nothing for it. */
  function syncCaret() {
    const now = field.current?.value.includes('@') ? field.current.selectionStart : null
    if (now !== caret) setCaret(now)
  }

  // The popup is drawn only when there are rows, so without files those rows are participants and
  // the title says so.
  const title = translate(files.length > 0 ? 'mention.title' : 'mention.participants')
  const popup =
    rows.length > 0 &&
    menu.draw(
      title,
      rows.map((row) => ({ ...lookOf(row), pick: () => insert(row) })),
    )
  return { onKeyDown, popup, syncCaret }
}

function lookOf(mention: Mention): Omit<MenuRow, 'pick'> {
  if ('handle' in mention) {
    const { kind, id, handle, label, detail } = mention
    return {
      key: `${kind} ${id}`,
      props: { 'data-mention': handle, 'data-mention-kind': kind },
      content: (
        <>
          <bdi className="cut">{label}</bdi>
          <bdi className={`cut ${styles.folder}`}>{detail}</bdi>
        </>
      ),
    }
  }
  // "src/app/main.ts" shows as "main.ts" beside "src/app". Without a slash lastIndexOf gives -1:
  // the name is then the whole path, and Math.max keeps the folder empty where slice(0, -1) would
  // repeat the path short of its last letter.
  const { path, dir } = mention
  const slash = path.lastIndexOf('/')
  return {
    key: `${dir} ${path}`,
    props: { 'data-mention': path },
    content: (
      <>
        {dir ? <FolderIcon size={14} /> : <FileIcon size={14} />}
        <bdi dir="ltr" className="cut">
          {path.slice(slash + 1) + (dir ? '/' : '')}
        </bdi>
        <span className={`cut ${styles.folder}`}>
          <bdi dir="ltr">{path.slice(0, Math.max(0, slash))}</bdi>
        </span>
      </>
    ),
  }
}
