/** A question from the middle of other work: about which folder, with pictures, naming files. It is kept until it has arrived. */
import {
  type ClipboardEvent,
  type FormEvent,
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { useStore } from 'zustand'
import type { FloatingApi } from '#core/bridge/hostApi.ts'
import type { FloatingSnapshot } from '#core/records/floating.ts'
import { mentionQueryAt, mentionText } from '#renderer/composer/mentions/mentions.ts'
import { ingestFiles } from '#renderer/foundation/attachments/ingest.ts'
import { attachmentLabel, imagePayloads, isImage } from '#renderer/foundation/attachments/items.ts'
import { isEmptyDraft } from '#renderer/foundation/kept/draft.ts'
import {
  clearIfSame,
  composerStore,
  holdDraft,
  prepareDraft,
  rewritten,
  written,
} from '#renderer/foundation/kept/drafts.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { folderBaseName } from '#renderer/foundation/page/paths.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { ChevronDownIcon, CloseIcon, FolderIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './floating.module.css'
import { ASK_SCOPE, type FloatingFile } from './messages.ts'
import { takeTypedAhead } from './typedAhead.ts'
import { useFileSearch } from './useFileSearch.ts'

const MOST_CHARACTERS = 8000

/** What holds on while the box is closed. */
export interface Asking {
  /** Null: the window's. */
  chosenFolder: string | null
  /**
   * Kept outside the box, so one that is closed and opened again during sending is still locked.
   */
  isSending: boolean
  problem: string | null
}

export const notAsking: Asking = { chosenFolder: null, isSending: false, problem: null }

interface AskBoxProps {
  host: FloatingApi | null
  snapshot: FloatingSnapshot | null
  name: string
  asking: Asking
  /**
   * Gets just the fields that change. The owner has to keep the others, as a new problem comes
   * without the folder.
   */
  onAsking(change: Partial<Asking>): void
  /**
   * Called after a question has arrived, provided the box it was sent from is still there.
   */
  onSent(): void
}

/**
 * The words and pictures live in the draft store, the folder and the state of sending with the
 * owner; the caret and the file list are the box's own. Typing, pasting and picking a file all go
 * through `write`, and `send` clears the draft only after the host has agreed.
 */
export function AskBox({ host, snapshot, name, asking, onAsking, onSent }: AskBoxProps): ReactNode {
  const { chosenFolder, isSending, problem } = asking
  const setProblem = (problem: string | null) => onAsking({ problem })
  const store = composerStore(ASK_SCOPE)
  const draft = useStore(store, written)
  const { text, items } = draft
  const field = useRef<HTMLTextAreaElement>(null)
  // Follows the field's selection, as the word being completed is worked out from it at each
  // render.
  const [caret, setCaret] = useState(text.length)
  // A ref, because a `send` begun in an earlier render has to see after its waiting that the box
  // is gone.
  const isHere = useRef(true)

  const folder = chosenFolder ?? snapshot?.folder ?? null
  // The folder in use comes first, and the set drops its second mention: with `/b` in use and
  // `/a`, `/b` on offer, the list is `/b`, `/a`.
  const folders = [...new Set([...(folder ? [folder] : []), ...(snapshot?.folders ?? [])])]
  const token = mentionQueryAt(text, caret)
  const files = useFileSearch(folder, token?.query ?? null, snapshot)
  // Names one state of one word: its start and the whole text. Escape dismisses just this, so the
  // next letter may open the list again.
  const place = token && `${token.start}:${text}`
  const [dismissed, dismiss] = useState<string | null>(null)
  const [highlighted, highlight] = useState(0)
  const isOpen = token !== null && place !== dismissed && files.length > 0 && !isSending
  // The files can become fewer before the highlight is set back. With 5 highlighted and 3 files
  // left it is 2; with none it is -1, but then the list is closed.
  const current = Math.min(highlighted, files.length - 1)

  // What `holdDraft` returns is its release, and React calls it when the box goes.
  useEffect(() => holdDraft(ASK_SCOPE), [])
  // An effect event, so that the effect below runs once and still reads the current text. What was
  // typed ahead goes behind the draft, and the caret behind both.
  const begin = useEffectEvent(() => {
    const typed = takeTypedAhead()
    if (typed) write({ text: text + typed })
    setCaret(text.length + typed.length)
  })
  useLayoutEffect(() => {
    const { current } = field
    begin()
    current?.focus()
    current?.setSelectionRange(current.value.length, current.value.length)
  }, [])
  // An old problem doesn't greet whoever opens the box again. One that arrives after closing does,
  // as `send` reports it to the owner later.
  const leave = useEffectEvent(() => {
    isHere.current = false
    setProblem(null)
  })
  useEffect(() => () => leave(), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another word is another list
  useEffect(() => highlight(0), [token?.query])

  /** The page may be gone before the question is finished. */
  const keepFolder = (path = chosenFolder) =>
    writePref('floating.folder', isEmptyDraft(written(store.getState())) ? null : path)

  // Each change of the draft clears the problem, so whoever wants to show one has to set it after
  // this.
  function write(change: { text?: string; items?: typeof items }) {
    setProblem(null)
    store.setState((state) => rewritten(state, change))
    // Comes after the store has changed, because `keepFolder` looks there: for an empty draft it
    // writes null instead of the folder.
    keepFolder()
  }

  // Puts the mention in place of the word at the caret, and the caret between its two parts. If
  // the word starts at 4 and the first part has 10 characters, the caret lands at 14.
  function insert(file: FloatingFile) {
    if (!token) return
    const [before, after] = mentionText(file)
    const end = token.start + before.length
    write({ text: text.slice(0, token.start) + before + after + text.slice(token.end) })
    setCaret(end)
    // By the next frame React has put the new text into the field; in the old one the position
    // could lie past the end.
    requestAnimationFrame(() => {
      field.current?.focus()
      field.current?.setSelectionRange(end, end)
    })
  }

  // Saves the draft, sends it, and clears it if it has arrived. After a failure the words and
  // pictures stay for another try.
  async function send(event?: FormEvent) {
    event?.preventDefault()
    const asked = text.trim()
    if (!host || isSending) return
    // Pictures without words get an explanation, an empty box just does nothing.
    if (!asked) {
      if (items.length > 0) setProblem(translate('composer.images_need_text'))
      return
    }
    onAsking({ isSending: true, problem: null })
    // A hold of its own, since the one from mounting ends if the box is closed while this waits.
    const letGo = holdDraft(ASK_SCOPE)
    // The key goes with the words: sent again, they still arrive once.
    const prepared = await prepareDraft(ASK_SCOPE, draft)
    const images = imagePayloads(items)
    // If the draft couldn't be saved there is no operation key, and nothing is sent.
    const reply = prepared
      ? await host
          .command({
            kind: 'ask',
            text: asked,
            operationKey: prepared.operationKey,
            ...(folder && { folder }),
            ...(images.length > 0 && { images }),
          })
          .catch(() => ({ ok: false, message: undefined }))
      : { ok: false, message: translate('composer.save_failed') }
    const problem = reply.ok ? null : reply.message?.trim() || translate('outcome.not_sent')
    onAsking({ isSending: false, problem })
    // Cleared first, then the folder: `keepFolder` forgets it if the draft is empty by now, and
    // keeps it if something is left.
    if (prepared && problem === null) {
      clearIfSame(store, prepared)
      keepFolder()
    }
    letGo()
    // Whoever has closed the box meanwhile may be at their next question.
    if (problem === null && isHere.current) onSent()
  }

  // The open file list has the first claim on a key, so Enter picks a file there and sends only
  // when the list is closed.
  function hearKey(event: KeyboardEvent<HTMLTextAreaElement>) {
    const { key, shiftKey, altKey, metaKey, ctrlKey } = event
    const isPlain = !shiftKey && !altKey && !metaKey && !ctrlKey
    // During composition Enter belongs to the input method: it neither sends nor breaks the line.
    // Other keys pass untouched.
    if (isComposing(event)) {
      if (key === 'Enter') event.preventDefault()
      return
    }
    // Up is a step forward by one less than the length, which keeps the remainder from going
    // negative. Of 3 files, 0 goes to (0 + 2) % 3 = 2, and Down from 2 goes to 0.
    const step = { ArrowDown: 1, ArrowUp: files.length - 1 }[key]
    if (isOpen && step !== undefined) highlight((current + step) % files.length)
    else if (isOpen && ((key === 'Enter' && isPlain) || (key === 'Tab' && !shiftKey))) insert(files[current]!)
    else if (isOpen && key === 'Escape') dismiss(place)
    else if (key === 'Enter' && isPlain) void send()
    else return
    // Reached by the keys handled above. The others have returned, so letters and the line break
    // of Shift+Enter still get into the field.
    event.preventDefault()
  }

  // Takes over only if there are pictures on the clipboard; plain text is pasted by the browser as
  // usual.
  async function paste(event: ClipboardEvent) {
    const pasted = [...event.clipboardData.files].filter(({ type }) => type.startsWith('image/'))
    if (pasted.length === 0) return
    // Has to happen before the first wait, as the browser pastes as soon as the handler has
    // returned.
    event.preventDefault()
    if (isSending) return
    setProblem(null)
    const { added, refused } = await ingestFiles(pasted, items, () => null, false)
    const images = added.filter(isImage)
    // Read from the store again, because pictures may have been removed while these were taken in.
    if (images.length > 0) write({ items: [...written(store.getState()).items, ...images] })
    // After `write`, which would clear it. Of several refusals the first is shown.
    if (refused[0]) setProblem(refused[0])
  }

  const label = translate('floating.ask', { name })
  return (
    <form className={styles.below} onSubmit={send}>
      {folders.length > 0 && (
        <span className={styles.folder} title={folder ?? undefined}>
          <FolderIcon size={14} />
          <select
            aria-label={translate('floating.folder')}
            data-floating-folder={folder ?? ''}
            value={folder ?? ''}
            disabled={isSending}
            onChange={({ target }) => {
              onAsking({ chosenFolder: target.value })
              // Handed over directly, since `chosenFolder` in this render is still the one before.
              keepFolder(target.value)
            }}
          >
            {folder === null && <option value="" />}
            {folders.map((path) => (
              <option key={path} value={path}>
                {folderBaseName(path)}
              </option>
            ))}
          </select>
          <ChevronDownIcon size={12} />
        </span>
      )}
      {items.length > 0 && (
        <ul className={styles.pasted} aria-label={translate('composer.images')} data-floating-images="">
          {items.filter(isImage).map((image) => (
            <li key={image.id} title={attachmentLabel(image)}>
              <img src={image.url} alt="" />
              <span className="cut">{attachmentLabel(image)}</span>
              <button
                type="button"
                className={styles.control}
                aria-label={translate('composer.image_remove', { name: image.name })}
                disabled={isSending}
                onClick={() => write({ items: items.filter(({ id }) => id !== image.id) })}
              >
                <CloseIcon size={12} />
              </button>
            </li>
          ))}
        </ul>
      )}
      <textarea
        ref={field}
        rows={1}
        dir="auto"
        maxLength={MOST_CHARACTERS}
        aria-label={label}
        placeholder={label}
        readOnly={isSending}
        value={text}
        role="combobox"
        aria-expanded={isOpen}
        aria-controls={isOpen ? 'floating-files' : undefined}
        aria-activedescendant={isOpen ? `floating-file-${current}` : undefined}
        data-floating-input=""
        onChange={({ target }) => {
          // Set together with the text, so that the word at the caret isn't looked for in new text
          // at an old position.
          setCaret(target.selectionStart)
          write({ text: target.value })
        }}
        onSelect={({ currentTarget }) => setCaret(currentTarget.selectionStart)}
        onKeyDown={hearKey}
        onPaste={paste}
      />
      {isOpen && (
        <div
          role="listbox"
          id="floating-files"
          className={styles.files}
          aria-label={translate('floating.mentions')}
          data-floating-mentions=""
        >
          {files.map((file, at) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field has the keys
            <div
              key={file.path}
              role="option"
              tabIndex={-1}
              id={`floating-file-${at}`}
              aria-selected={at === current}
              data-floating-mention={file.path}
              onPointerDown={(event) => event.preventDefault()}
              onPointerEnter={() => highlight(at)}
              onClick={() => insert(file)}
            >
              <FileName {...file} />
            </div>
          ))}
        </div>
      )}
      {isSending && (
        <p className={styles.told} role="status" data-floating-sending="">
          <i className={classes.spinner} />
          {translate('floating.sending')}
        </p>
      )}
      {problem && (
        <p className={styles.told} role="status" data-tone="danger" data-floating-error="">
          {problem}
        </p>
      )}
    </form>
  )
}

/**
 * Splits at the last slash: `src/app/main.ts` shows `main.ts` and, smaller, `src/app`. Without a
 * slash `end` is -1, so the whole path is the name and no folder is shown.
 */
function FileName({ path, dir }: FloatingFile) {
  const end = path.lastIndexOf('/')
  return (
    <>
      <span className="cut">{`${path.slice(end + 1)}${dir ? '/' : ''}`}</span>
      {end > 0 && <small className="cut">{path.slice(0, end)}</small>}
    </>
  )
}
